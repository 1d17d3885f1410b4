/*
 * Tests how `CardEdits` saves texts and choices, merges what others change, and reports failures.
 * `openCard` answers the calls from a mutable `site`: a test changes the card or `refuse` there,
 * calls `read` to hand over the server's state, and then checks the edits, the sent updates and
 * the toasts. The query cache and the stubbed globals are reset after each test, but toasts
 * aren't, so a test must dismiss its own if a later one expects none.
 */
import { afterEach, expect, it, vi } from "vitest";
import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { queryClient } from "../../kit/rpc.js";
import { dismissToast, subscribeToasts } from "../../kit/toast-store.js";
import { answerCalls, Refusal } from "../page-server.fixture.js";
import { CardEdits, type CardRecord } from "./card-edits.js";

afterEach(() => {
  queryClient.clear();
  vi.unstubAllGlobals();
});

interface Update {
  updates: Partial<CardRecord>;
  notesBase?: string;
}

/** A card on a server that stores every update, unless `refuse` returns a reason. */
function openCard(stored: Partial<CardRecord> = {}) {
  const card = { id: "c1", title: "Login", prompt: "Fix it", notes: "Old", columnId: "backlog", ...stored };
  const sent: Partial<CardRecord>[] = [];
  // `isGone` affects only reading the card. A test of a deleted card must also set `refuse`,
  // otherwise updates would still succeed.
  const site = { card, sent, isGone: false, refuse: (_: Partial<CardRecord>): string | null => null };
  answerCalls({
    "board.getCard": () => (site.isGone ? null : site.card),
    "board.updateCard": ({ updates }: Update) => {
      // Recorded before a possible refusal, so `sent` also contains attempts that failed.
      sent.push(updates);
      // `refuse` may also throw by itself, if a test needs an error with more than a message.
      const reason = site.refuse(updates);
      if (reason) throw new Error(reason);
      Object.assign(site.card, updates);
      return { ...site.card };
    },
  });
  const edits = new CardEdits("shop", "c1");
  // The JSON round trip hands over a separate copy, as a real response would. Otherwise a test
  // that changes `site.card` would also change the card that was already taken.
  const read = () => edits.take(JSON.parse(JSON.stringify(site.card)));
  read();
  // The card counts as open from here on. Calling `close` ends that, and the tests expect toasts
  // about failures only afterwards.
  return { edits, site, read, close: edits.open() };
}

it("offers once to copy the text that was typed for a deleted card", async () => {
  const { edits, site, close } = openCard();
  site.refuse = () => 'Card "c1" not found';
  site.isGone = true;
  const writeText = vi.fn(async () => {});
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  edits.type("prompt", "An hour's work");
  close();
  await edits.save();
  expect(toastTexts()).toEqual([
    '"Login" was deleted or moved meanwhile, and has no place for the prompt that you typed.',
  ]);
  // The listener gets the current toasts at once and runs the action. The final call ends the
  // subscription.
  subscribeToasts((toasts) => toasts[0]?.actions?.find(({ label }) => label === "Copy it")?.run())();
  // Copying is asynchronous, so this waits until no text is left over.
  await vi.waitFor(() => expect(edits.left()).toBeNull());
  expect(writeText).toHaveBeenCalledWith("An hour's work");
  dismissToasts();
});

function toastTexts(): string[] {
  const texts: string[] = [];
  // Subscribing calls the listener immediately, so the texts are complete before the subscription
  // ends in the next line.
  const end = subscribeToasts((toasts) => texts.push(...toasts.map(({ message }) => message)));
  end();
  return texts;
}

function dismissToasts(): void {
  const ids: number[] = [];
  // Collects the ids first and dismisses afterwards, so that the list of toasts doesn't change
  // while it is being read.
  subscribeToasts((toasts) => ids.push(...toasts.map(({ id }) => id)))();
  for (const id of ids) dismissToast(id);
}

it("saves a text once, after the user stops typing", async () => {
  const { edits, site } = openCard();
  for (const text of ["a", "ab", "abc"]) edits.type("prompt", text);
  await vi.waitFor(() => expect(site.card.prompt).toBe("abc"));
  expect(site.sent).toEqual([{ prompt: "abc" }]);
  // Nothing is unsaved any more, so this call must not send a second update.
  expect(await edits.save()).toBeNull();
  expect(site.sent).toHaveLength(1);
});

it("keeps a text that can't be saved, and notifies the user once they have left the card", async () => {
  const { edits, site, close } = openCard();
  site.refuse = () => "The disk is full.";
  edits.type("notes", "Precious");
  expect(await edits.save()).toBe("The disk is full.");
  expect(edits.get().failures.notes).toBe("The disk is full.");
  // While the card is open, the failure is only in `failures`, where the card can show it. The
  // same failure after `close` must give a toast.
  expect(toastTexts()).toEqual([]);
  close();
  await edits.save();
  expect(toastTexts()).toEqual([
    'The notes of "Login" could not be saved: The disk is full. Your text is kept.',
  ]);
  dismissToasts();
  site.refuse = () => null;
  // The elements are evaluated from left to right: the text is read before the save, and the
  // stored notes after it.
  expect([edits.textOf("notes"), await edits.save(), site.card.notes]).toEqual([
    "Precious",
    null,
    "Precious",
  ]);
});

it("adds what others append to the notes, and never replaces what the user is typing", () => {
  const { edits, site, read } = openCard();
  edits.type("notes", "Old, and mine ");
  edits.type("prompt", "My prompt");
  site.card.notes = "Old\n\nAgent: done";
  site.card.prompt = "Another window's";
  read();
  // Only the part that was appended on the server is added, behind the user's text with its
  // trailing space. The prompt has no such merge, so the typed text stays.
  expect(edits.textOf("notes")).toBe("Old, and mine \n\nAgent: done");
  expect(edits.textOf("prompt")).toBe("My prompt");
  // Reading the same notes again must not append the agent's line twice.
  read();
  expect(edits.textOf("notes")).toBe("Old, and mine \n\nAgent: done");
});

it("shows the server's text if nothing is unsaved", async () => {
  const { edits, site, read } = openCard();
  edits.type("prompt", "Mine");
  await edits.save();
  site.card.prompt = "Another window's";
  read();
  expect(edits.textOf("prompt")).toBe("Another window's");
  expect(await edits.save()).toBeNull();
  expect(site.sent).toEqual([{ prompt: "Mine" }]);
});

it("changes nothing if the user types the original text again", async () => {
  const { edits, site, read } = openCard();
  edits.type("title", "Login page");
  site.card.title = "Sign in";
  read();
  // "Login" is the title that the edit started from, so no edit remains, although the server now
  // has "Sign in". Saving it would undo the other person's change.
  edits.type("title", "Login");
  expect([await edits.save(), site.card.title, edits.textOf("title")]).toEqual([null, "Sign in", "Sign in"]);
});

it("sends the text that an edit started from, even if others have changed it since, and earlier attempts that may have been stored", async () => {
  const { edits, site, read } = openCard();
  site.refuse = () => "No answer.";
  edits.type("prompt", "Fix it now");
  await edits.save();
  site.card.prompt = "Theirs";
  read();
  edits.type("prompt", "Fix it now, please");
  // `began` stays "Fix it", although "Theirs" was read in between. The first attempt got no usable
  // answer, so "Fix it now" is listed in `sent` as a text that the server may hold.
  const update = { updates: { prompt: "Fix it now, please" }, began: { prompt: "Fix it" } };
  expect(edits.unsaved()).toMatchObject([{ ...update, sent: { prompt: ["Fix it now"] } }]);
});

it("keeps a text that others have changed too, until the user chooses between them", async () => {
  const { edits, site, read, close } = openCard();
  const cause = { type: CHANGED_ELSEWHERE, fields: ["title"] };
  site.refuse = () => {
    throw new Refusal("Changed elsewhere.", cause);
  };
  edits.type("title", "Mine");
  await edits.save();
  site.card.title = "Theirs";
  read();
  expect([edits.textOf("title"), edits.get().clashes.title]).toEqual(["Mine", true]);
  await edits.save();
  expect(toastTexts()).toEqual([]);
  close();
  await edits.save();
  expect(toastTexts()).toEqual([expect.stringContaining("open the card to see both")]);
  site.refuse = () => null;
  // Insisting makes "Theirs" the text that the edit starts from, in place of "Login". The next
  // save therefore replaces a text that the user has seen.
  edits.insist("title");
  expect(edits.unsaved()).toMatchObject([{ updates: { title: "Mine" }, began: { title: "Theirs" } }]);
  await edits.save();
  expect([site.card.title, edits.get().clashes.title]).toEqual(["Mine", false]);
});

it("reverts only the choice that was refused", async () => {
  const { edits, site } = openCard({ autoReview: false });
  // Refuses only updates that contain a column. `effort` can be stored only if it is sent in an
  // update without the column.
  site.refuse = ({ columnId }) => (columnId ? "Not yet." : null);
  edits.choose({ autoReview: true });
  edits.choose({ columnId: "done" });
  edits.choose({ autoReview: false });
  edits.choose({ effort: "max" });
  expect(edits.get().choices).toEqual({ autoReview: false, columnId: "done", effort: "max" });
  await edits.save();
  // No choice is pending after the save: the accepted ones are now in the card, and the refused
  // column is dropped, so "backlog" applies again.
  expect(edits.get().choices).toEqual({});
  expect(site.card).toMatchObject({ autoReview: false, columnId: "backlog", effort: "max" });
});

it("restores the stored title if the user leaves it empty", async () => {
  const { edits, site } = openCard();
  // Mere spaces count as empty, so there is nothing to save, and the title returns to "Login"
  // without an update.
  edits.type("title", "  ");
  expect(edits.unsaved()).toEqual([]);
  await edits.save();
  expect([edits.textOf("title"), site.sent]).toEqual(["Login", []]);
});
