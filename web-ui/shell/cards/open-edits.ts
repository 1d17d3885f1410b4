import { sendLastWords } from "../last-words.js";
import { CardEdits } from "./card-edits.js";

/** Those of the cards that were opened since the page loaded. */
const edits = new Map<string, CardEdits>();

export function editsOf(slug: string, cardId: string): CardEdits {
  const key = `${slug}/${cardId}`;
  if (edits.size === 0) globalThis.addEventListener?.("pagehide", sendUnsaved);
  const known = edits.get(key) ?? new CardEdits(slug, cardId);
  edits.set(key, known);
  return known;
}

/**
 * To be awaited before anything that reads the stored card: an agent gets the prompt as it was typed. Throws the
 * server's sentence when that can't be stored.
 */
export async function storeEdits(slug: string, cardId: string): Promise<void> {
  const reason = await edits.get(`${slug}/${cardId}`)?.save();
  if (reason) throw new Error(reason);
}

/** A page that closes has no time to wait for answers. */
function sendUnsaved(): void {
  for (const update of [...edits.values()].flatMap((each) => each.unsaved())) {
    sendLastWords("board", "updateCard", update);
  }
}
