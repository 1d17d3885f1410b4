export interface CardDesign {
  designId: string;
  /** Whether it lies in the card's own folder or in the shared repository. */
  kind: "worktrees" | "dna";
}

/** The design that a card made, the choice between several, or null. */
export async function designIdForCard(): Promise<
  CardDesign | { choices: (CardDesign & { label: string })[] } | null
> {
  return null;
}
