/** The ticket that a new card belongs to. */
export type MarrowbyTicketChoice =
  | { kind: "none" }
  /** The key is empty until the user has selected a ticket. */
  | { kind: "existing"; key: string; title: string }
  /**
   * The new ticket gets the card's title. It is created in the board's project unless `projectKey` names another one.
   */
  | { kind: "new"; projectKey?: string };

export const ticketChoices: readonly { value: MarrowbyTicketChoice["kind"]; label: string }[] = [
  { value: "none", label: "No ticket" },
  { value: "existing", label: "Pick an open ticket" },
  { value: "new", label: "Create a ticket from the title" },
];

export function choiceOf(kind: string, projectKey: string | undefined): MarrowbyTicketChoice {
  if (kind === "existing") return { kind, key: "", title: "" };
  return kind === "new" ? newTicketIn(projectKey) : { kind: "none" };
}

/**
 * Returns the choice after the user has selected another project. A selected ticket is cleared, because it belongs to
 * one project.
 */
export function choiceInProject(
  choice: MarrowbyTicketChoice,
  before: string | undefined,
  projectKey: string | undefined,
): MarrowbyTicketChoice {
  if (choice.kind === "new") return newTicketIn(projectKey);
  return choice.kind === "existing" && projectKey !== before
    ? { kind: "existing", key: "", title: "" }
    : choice;
}

function newTicketIn(projectKey: string | undefined): MarrowbyTicketChoice {
  return { kind: "new", ...(projectKey && { projectKey }) };
}
