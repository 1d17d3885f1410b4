import { isObject } from "../../../common/json.js";
import { watchPageEnd } from "../../kit/forms/page-end.js";
import { crashesRead, UnsavedStorage } from "../../kit/forms/unsaved-storage.js";
import { server } from "../../kit/rpc.js";
import { sendOnClose } from "../send-on-close.js";
import { CardEdits, type EditsState } from "./card-edits.js";
import { readDraft } from "./text-draft.js";

/** The texts that weren't saved when the page was last closed or reloaded, and the card's title. */
type LeftEdits = [texts?: EditsState["texts"], title?: string];

/** The edits of every card that was opened since the page was loaded. */
const edits = new Map<string, CardEdits>();

export function editsOf(slug: string, cardId: string, ...left: LeftEdits): CardEdits {
  const key = `${slug}/${cardId}`;
  const known = edits.get(key) ?? new CardEdits(slug, cardId, ...left);
  edits.set(key, known);
  return known;
}

/**
 * Saves what the user typed in a card. Await this before anything that reads the stored card, otherwise an agent would
 * get an old prompt. Throws the server's message if a text can't be stored.
 */
export async function storeEdits(slug: string, cardId: string): Promise<void> {
  const reason = await edits.get(`${slug}/${cardId}`)?.save();
  if (reason) throw new Error(reason);
}

/** Sends the unsaved texts when the page closes, without waiting for responses. */
watchPageEnd({
  leave() {
    for (const update of [...edits.values()].flatMap((each) => each.unsaved())) {
      sendOnClose("board", "updateCard", update);
    }
  },
});

/**
 * Stores the unsaved texts when the page closes. After a reload, they are sent again, because the closed page can't
 * notice whether the server has refused them. If the tab was closed, only texts that the server had already refused are
 * restored, because it can be days until the app is opened again.
 */
const drawer = new UnsavedStorage("cards", () =>
  [...edits].flatMap(([name, each]) => {
    const value = each.left();
    return value ? [{ name, value, isOfTab: !each.isRefused }] : [];
  }),
);

// Saves the texts that were stored when the page was last closed. The page only renders after `crashesRead`, so the
// user can't have opened a card before this.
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
