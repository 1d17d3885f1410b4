export const CARD_ID_LENGTH = 5;

/**
 * Generates 5 hex characters. The id is short and plain because it also names the card's terminal, worktree and files.
 */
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
