import { isObject } from "../../../common/json.js";
import { crashesRead, Drawer } from "../../kit/forms/drawer.js";
import { watchPageEnd } from "../../kit/forms/page-end.js";
import { server } from "../../kit/rpc.js";
import { sendLastWords } from "../last-words.js";
import { CardEdits, type EditsState } from "./card-edits.js";
import { readDraft } from "./text-draft.js";

/** What a page before this one could not save, and the card's title. */
type LeftEdits = [texts?: EditsState["texts"], title?: string];

/** Those of the cards that were opened since the page loaded. */
const edits = new Map<string, CardEdits>();

export function editsOf(slug: string, cardId: string, ...left: LeftEdits): CardEdits {
  const key = `${slug}/${cardId}`;
  const known = edits.get(key) ?? new CardEdits(slug, cardId, ...left);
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
watchPageEnd({
  leave() {
    for (const update of [...edits.values()].flatMap((each) => each.unsaved())) {
      sendLastWords("board", "updateCard", update);
    }
  },
});

/**
 * Nobody hears of it when the server refuses these last words, or is not there: the next page sends them again. When the
 * tab closes, that can be days later, and so only what is known to be refused.
 */
const drawer = new Drawer("cards", () =>
  [...edits].flatMap(([name, each]) => {
    const value = each.left();
    return value ? [{ name, value, isOfTab: !each.isRefused }] : [];
  }),
);

// The page is drawn only after this.
void crashesRead.then(() => {
  for (const card of drawer.takeAll()) {
    const { slug, cardId, texts, title: name } = Object(card);
    if (typeof slug !== "string" || typeof cardId !== "string" || !isObject(texts)) continue;
    const { title, prompt, notes } = texts;
    const drafts = { title: readDraft(title), prompt: readDraft(prompt), notes: readDraft(notes) };
    void resume(slug, cardId, drafts, typeof name === "string" ? name : undefined);
  }
});

async function resume(slug: string, cardId: string, ...left: LeftEdits): Promise<void> {
  const card = editsOf(slug, cardId, ...left);
  const stored = await server.board.getCard.query({ slug, cardId }).catch(() => null);
  if (stored) card.take(stored);
  await card.save();
}
