export const CARD_ID_LENGTH = 5;

/** A card's id also names its terminal, worktree and files, so it is short and plain: 5 hex characters. */
export function generateCardId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(3));
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0"))
    .join("")
    .slice(0, CARD_ID_LENGTH);
}

export function generateUniqueCardId(
  existingIds: ReadonlySet<string>,
  attempts = 50,
  generator: () => string = generateCardId,
): string {
  for (let attempt = 0; attempt < attempts; attempt++) {
    const id = generator();
    if (!existingIds.has(id)) return id;
  }
  throw new Error(`generateUniqueCardId: could not find a free card id after ${attempts} attempts`);
}
