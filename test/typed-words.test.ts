/*
 * Runs each event with each keeper and checks that the server ends up with the text that the event
 * returns. A keeper drives one of the page's own classes, whose requests pass through a replaced
 * `fetch` to handlers that merge them into `stored`. Events disturb this by changing `way`,
 * `refusal` or `stored`, or by reloading the page. These variables and the timers are shared by
 * the whole module and set up again for each test, so the tests can't run at the same time.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { readProposal } from "../common/cowork/plans/proposal.js";
import { mergeCardTexts } from "../server/api/board/merge-card-texts.js";
import { mergeEdits } from "../server/lib/edits/merge-edits.js";
import { RpcError } from "../server/lib/rpc-error.js";
import { answerCalls, Refusal } from "../web-ui/shell/page-server.fixture.js";

/*
 * Four classes keep what the user types until it is stored. If you find another way in which a text gets lost, add an
 * event here. It is then tested with all four.
 */

/** The text that the test edits, and another one in the same record. */
interface Stored {
  text: string;
  other: string;
}

/** What the server has stored. */
let stored: Stored;
/** Called for each request: `there` before the server gets it, `back` before the page gets the response. */
let way: { there: () => unknown; back: () => unknown };
/** The reason with which the server refuses to save. Null if it saves. */
let refusal: string | null;

const open = { there: () => {}, back: () => {} };
/**
 * The error of a `fetch` without a connection. As `there`, it stops a request before the server
 * sees it. As `back`, the server has already stored the text, but the page can't know.
 */
const cut = () => {
  throw new TypeError("Failed to fetch");
};

/**
 * Saves as the server does. A refusal comes before the merge, so `stored` stays as it was. Fields
 * that the merge doesn't return keep their values.
 */
async function store(merge: () => Promise<Partial<Stored>>): Promise<void> {
  if (refusal) throw new Refusal(refusal);
  try {
    stored = { ...stored, ...(await merge()) };
  } catch (error) {
    // Turns an error that the server means for the page, such as one from a merge, into a refusal
    // with the same cause. Other errors are passed on as they are.
    throw error instanceof RpcError ? new Refusal(error.message, error.cause) : error;
  }
}

/**
 * The same record as a proposal: `text` is the approach and `other` is the client.
 * `saveProposalDraft` maps them back.
 */
const proposalOf = ({ text, other }: Stored) =>
  readProposal({ client: other, creative: { approach: text } }) ?? expect.fail("It is a proposal.");
/**
 * The same record as a card: `text` is the title and `other` is the prompt.
 */
const cardOf = ({ text, other }: Stored) => ({ id: "c1", title: text, prompt: other, columnId: "backlog" });

beforeEach(() => {
  stored = { text: "old", other: "" };
  way = open;
  refusal = null;
  answerCalls({
    "project.updateMeta": ({ e2eProductionUrl: text, began }: Record<string, object>) =>
      store(() => mergeEdits(stored, { text }, began && { text: Object(began).e2eProductionUrl })),
    "board.getCard": () => cardOf(stored),
    "board.updateCard": async ({ updates, began, sent = {} }: Record<string, object>) => {
      await store(async () => {
        const card = Object(cardOf(stored));
        const { title } = await mergeCardTexts(card, Object(updates), { began: Object(began), sent });
        return { text: title ?? "" };
      });
      return cardOf(stored);
    },
    "coworker.getProposalDraft": () => ({ content: proposalOf(stored) }),
    "coworker.saveProposalDraft": async ({ content, began }: Record<string, object>) => {
      await store(async () => {
        const { client, creative } = await mergeEdits(proposalOf(stored), content ?? {}, began);
        return { text: creative.approach, other: client };
      });
      return { itemId: "p1" };
    },
  });
  // Read after `answerCalls`, so that the wrapper below hands requests to the `fetch` that is in
  // place by then.
  const answer = globalThis.fetch;
  vi.stubGlobal("fetch", async (...request: Parameters<typeof fetch>) => {
    await way.there();
    const response = await answer(...request);
    // The response starts before the server has finished, so wait for its end.
    const whole = new Response(await response.arrayBuffer(), response);
    // `way` is read anew here. If an event changes it while a request is with the server, the new
    // `back` applies to that request.
    await way.back();
    return whole;
  });
});
afterEach(() => {
  vi.unstubAllGlobals();
  endTimers();
});

/** The timers of the open page. */
const timers = new Set<ReturnType<typeof setTimeout>>();
/**
 * Kept from before `openPage` replaces the global one. The replacement would otherwise call itself
 * without end.
 */
const startTimer = setTimeout;

/** A page that is closed must not save any more. */
function endTimers(): void {
  // Timers stay in the set after they have fired. Clearing such a timer does nothing.
  for (const timer of timers) clearTimeout(timer);
  timers.clear();
}

/** The text as a page shows and edits it. */
interface Keeper {
  type(text: string): void;
  /**
   * As when the user leaves the field or presses "Save". Resolves when the server has responded, whatever the response.
   */
  save(): Promise<unknown>;
  /** Takes over what the server has stored, as a poll does. */
  read(): unknown;
  shown(): string;
  /** Whether it shows another user's text next to the user's own. */
  isClash(): boolean;
  keepMine(): void;
  /** Removes the field from the page. */
  close(): void;
}

/** Each one uses the modules of the page that is open now. */
const keepers: Record<string, () => Promise<Keeper>> = {
  async 'a form with "Save"'() {
    const { DraftKind } = await import("../web-ui/kit/forms/drafts.js");
    const { server } = await import("../web-ui/kit/rpc.js");
    const entry = new DraftKind<{ e2eProductionUrl: string }>("form").entryOf("shop");
    // Hands over `stored` directly, without a request. It is called once before the entry is
    // shown, so that the entry knows what its edits start from.
    const read = () => entry.follow({ e2eProductionUrl: stored.text });
    read();
    const end = entry.show(null);
    const send = (changes: object, began: object) =>
      server.project.updateMeta.mutate({ slug: "shop", ...changes, began });
    return {
      type: (text) => entry.change({ e2eProductionUrl: text }),
      // A refused or lost save rejects, but events wait for `save` and go on afterwards.
      save: () => entry.save(send).catch(() => {}),
      read,
      // Only a missing value falls back to what is stored. An emptied field still counts as typed.
      shown: () => entry.edits.typed.e2eProductionUrl ?? stored.text,
      isClash: () => entry.edits.refused.length > 0,
      keepMine: () => entry.insist("e2eProductionUrl"),
      close: end,
    };
  },

  async "a field that saves when it is left"() {
    const { SavedTexts } = await import("../web-ui/kit/forms/saved-texts.js");
    const { server } = await import("../web-ui/kit/rpc.js");
    const { sendOnClose } = await import("../web-ui/shell/send-on-close.js");
    // Builds the request for both ways of saving: the usual one and the last one when the page
    // closes. Both have to send `began`, or the server couldn't merge them.
    const change = (text: string, began: string) => ({
      slug: "shop",
      e2eProductionUrl: text,
      began: { e2eProductionUrl: began },
    });
    const text = new SavedTexts("field").textOf("shop/text", {
      isMerged: true,
      sendLast: (...typed) => sendOnClose("project", "updateMeta", change(...typed)),
    });
    const read = () => {
      text.stored = stored.text;
    };
    // The text needs its stored value and its rules before it is opened.
    read();
    text.rules = { save: (...typed) => server.project.updateMeta.mutate(change(...typed)), reportLost() {} };
    text.open();
    return {
      // Enters the field before typing and leaves it before sending, in the order in which a user
      // does it.
      type(typed) {
        text.enter();
        text.type(typed);
      },
      save() {
        text.leave();
        return text.send();
      },
      read,
      // The draft is what the user has typed. Without one, the field shows the stored text.
      shown: () => text.state.draft ?? text.stored,
      isClash: () => text.state.isClash,
      keepMine: () => text.insist(),
      close: () => text.close(),
    };
  },

  async "a card"() {
    const { editsOf } = await import("../web-ui/shell/cards/open-edits.js");
    const edits = editsOf("shop", "c1");
    // `take` gets the whole card, as from a poll, and not only the title.
    const read = () => edits.take(Object(cardOf(stored)));
    read();
    const close = edits.open();
    return {
      type: (text) => edits.type("title", text),
      save: () => edits.save(),
      read,
      shown: () => edits.textOf("title"),
      isClash: () => edits.get().clashes.title === true,
      keepMine: () => edits.insist("title"),
      close,
    };
  },

  async "a proposal"() {
    const { intakeDraft } = await import("../web-ui/cowork/proposals/intake-draft.js");
    const draft = intakeDraft({ id: "p1", links: {} });
    const close = draft.open();
    // The other keepers are handed `stored`, but this one loads its text with a request. Events
    // type at once, so the form has to be there first.
    await vi.waitFor(() => expect(draft.get().form).not.toBeNull());
    return {
      type: (approach) => draft.edit({ creative: { approach } }),
      save: () => draft.store(),
      read: () => draft.readAgain(),
      shown: () => draft.get().form?.creative.approach ?? "",
      // `theirs` has an entry for each field in which another user's text waits for a decision.
      isClash: () => Object.keys(draft.get().theirs).length > 0,
      keepMine: () => draft.insist("creative.approach"),
      close,
    };
  },
};

/** Like the browser's storage: each stored item is a property. */
class TabStorage {
  [key: string]: unknown;
  getItem(key: string) {
    // Inherited names such as "getItem" aren't stored items. An item that is missing gives null,
    // as in the browser.
    return Object.hasOwn(this, key) ? this[key] : null;
  }
  setItem(key: string, text: string) {
    this[key] = text;
  }
  removeItem(key: string) {
    delete this[key];
  }
}

interface Page {
  keeper: Keeper;
  /** Closes the page and opens a new one with the same text. */
  reload(): Promise<Page>;
}

/**
 * Opens a page with its own window, timers and modules. Only `tab` can come from an earlier page,
 * so whatever survives a reload on the page's side has to be in there.
 */
async function openPage(make: () => Promise<Keeper>, tab = new TabStorage()): Promise<Page> {
  const page = new EventTarget();
  // The globals are replaced before `make` imports the modules, so that code which runs on import
  // already finds them.
  vi.stubGlobal("sessionStorage", tab);
  vi.stubGlobal("window", page);
  vi.stubGlobal("setTimeout", (...wanted: Parameters<typeof setTimeout>) => {
    // Notes each timer that the page starts, so that `endTimers` can stop it when the page goes.
    const timer = startTimer(...wanted);
    timers.add(timer);
    return timer;
  });
  // Makes the imports in `make` load the modules again. Otherwise the new page would still have
  // the old one's state in memory, and a reload would prove nothing.
  vi.resetModules();
  const keeper = await make();
  return {
    keeper,
    reload() {
      // The order matters: the page first gets its last chance to store or send something, and
      // only then are its timers stopped. After that, a delayed save of the old page can't reach
      // the server and pass for one of the new page.
      page.dispatchEvent(new Event("pagehide"));
      endTimers();
      return openPage(make, tab);
    },
  };
}

/** `passed` resolves when `open` is called. */
function gate() {
  // The promise runs its function at once, so `open` already is the real one when it is returned.
  let open = () => {};
  const passed = new Promise<void>((done) => {
    open = done;
  });
  return { passed, open };
}

/** What happens on the page. Each returns the text that must be stored in the end. */
const events: Record<string, (page: Page) => Promise<string>> = {
  async "the old value is put back while a save is on its way"({ keeper }) {
    const { passed, open: answer } = gate();
    // The server stores "mine", but its response waits for `answer`. Meanwhile "old" is typed,
    // which is what the page still takes for the stored text. It must be saved all the same, or
    // "mine" would stay.
    way = { ...open, back: () => passed };
    keeper.type("mine");
    const saved = keeper.save();
    keeper.type("old");
    answer();
    await saved;
    await keeper.read();
    expect(keeper.shown()).toBe("old");
    await keeper.save();
    return "old";
  },
  async "an answer gets lost, and somebody types on"({ keeper }) {
    // The server now has "mine", while the page only knows of "old". The next save must not take
    // the user's own "mine" for a colleague's text and report a clash.
    way = { ...open, back: cut };
    keeper.type("mine");
    await keeper.save();
    way = open;
    keeper.type("mine, and more");
    await keeper.save();
    return "mine, and more";
  },
  async "an answer gets lost, and somebody types on in the line that was added"({ keeper }) {
    way = { ...open, back: cut };
    keeper.type("old\nmine");
    await keeper.save();
    way = open;
    // Reading brings back the user's own added line from the server. When it grows afterwards, it
    // has to replace that line and not be added as another one.
    await keeper.read();
    keeper.type("old\nmine, and more");
    await keeper.save();
    return "old\nmine, and more";
  },
  async "an answer gets lost, and the old value is put back"({ keeper }) {
    way = { ...open, back: cut };
    keeper.type("mine");
    await keeper.save();
    way = open;
    // To the page this looks like no change, since it never heard that "mine" was stored. It still
    // has to send "old".
    keeper.type("old");
    await keeper.save();
    return "old";
  },
  async "an answer gets lost, and what is typed on finds no server at first"({ keeper }) {
    way = { ...open, back: cut };
    keeper.type("mine");
    await keeper.save();
    // The first save reached the server and the second didn't, but both look the same to the page.
    // `stored` is still "mine" when the third one arrives, so the page has to allow for either.
    way = { ...open, there: cut };
    keeper.type("mine, and more");
    await keeper.save();
    way = open;
    keeper.type("mine, and much more");
    await keeper.save();
    return "mine, and much more";
  },
  async "a save is refused, and then taken"({ keeper }) {
    refusal = "Not now.";
    keeper.type("mine");
    await keeper.save();
    // The refused text must stay in the field, so that the second save can send it.
    expect(keeper.shown()).toBe("mine");
    refusal = null;
    await keeper.save();
    return "mine";
  },
  async 'a colleague was faster, and the user presses "Keep mine"'({ keeper }) {
    keeper.type("mine");
    // Changes the server's text without telling the page, so the save still starts from "old" and
    // meets "theirs".
    stored.text = "theirs";
    await keeper.save();
    expect([keeper.shown(), keeper.isClash(), stored.text]).toEqual(["mine", true, "theirs"]);
    // The page reads the other text before the user decides, as a poll could do at that moment.
    // This must not replace "mine", and the save after `keepMine` may overwrite "theirs".
    await keeper.read();
    keeper.keepMine();
    await keeper.save();
    return "mine";
  },
  async "a colleague has changed the same after a lost answer"({ keeper }) {
    way = { ...open, back: cut };
    keeper.type("mine");
    await keeper.save();
    way = open;
    // The server had "mine" for a moment, then "theirs". Unlike after a mere lost answer, the
    // stored text isn't the user's own now, so this has to end in a clash.
    stored.text = "theirs";
    keeper.type("mine, and more");
    await keeper.save();
    expect([keeper.shown(), keeper.isClash(), stored.text]).toEqual(["mine, and more", true, "theirs"]);
    await keeper.read();
    keeper.keepMine();
    await keeper.save();
    return "mine, and more";
  },
  async "a colleague has changed another field"({ keeper }) {
    keeper.type("mine");
    // Only the typed field may be written. A save that sent the whole record as the page knows it
    // would put back the empty `other`.
    stored.other = "theirs";
    await keeper.save();
    expect(stored.other).toBe("theirs");
    return "mine";
  },
  async "its field goes while a save is on its way"({ keeper }) {
    const { passed, open: answer } = gate();
    way = { ...open, back: () => passed };
    keeper.type("mine");
    const saved = keeper.save();
    keeper.type("mine, and more");
    // The text was typed after the save had left, and its field closes before the response. It
    // must outlive the field, so that it can still be saved.
    keeper.close();
    answer();
    await saved;
    await keeper.save();
    return "mine, and more";
  },
  async "the page is loaded anew"(page) {
    // Nothing is saved before the reload, so the new page can only know the text from the tab's
    // storage or from what the old page sent when it closed.
    page.keeper.type("mine");
    const { keeper } = await page.reload();
    expect(keeper.shown()).toBe("mine");
    await keeper.save();
    return "mine";
  },
  async "the page is loaded anew before a save has left"(page) {
    // The request never gets to the server and never fails either, so the old page learns nothing
    // before it goes.
    way = { ...open, there: () => new Promise(() => {}) };
    page.keeper.type("mine");
    // Not awaited, because this save may never end.
    void page.keeper.save();
    way = open;
    const { keeper } = await page.reload();
    await vi.waitFor(() => expect(keeper.shown()).toBe("mine"));
    await keeper.save();
    return "mine";
  },
  async "the page is loaded anew while a save is on its way"(page) {
    way = { ...open, back: () => new Promise(() => {}) };
    page.keeper.type("mine");
    void page.keeper.save();
    // Makes sure that the server has stored "mine" before more is typed. From here on, only the
    // response is missing.
    await vi.waitFor(() => expect(stored.text).toBe("mine"));
    page.keeper.type("mine, and more");
    // Lasts just for the call of `reload`, which tells the old page synchronously that it closes.
    // A last request that it sends right then is lost, so the longer text has to come from the
    // tab's storage. The new page finds the server again.
    way = { ...open, there: cut };
    const next = page.reload();
    way = open;
    const { keeper } = await next;
    expect(keeper.shown()).toBe("mine, and more");
    await keeper.save();
    return "mine, and more";
  },
};

// Combines the two tables, so a new keeper or event needs no further code: 4 keepers and 13 events
// make 52 tests.
describe.each(Object.entries(keepers))("%s stores what the user types", (_, make) => {
  it.each(Object.entries(events))("even if %s", async (_name, happen) => {
    const page = await openPage(make);
    const expected = await happen(page);
    // Waits, because a save may still be under way when the event returns.
    await vi.waitFor(() => expect(stored.text).toBe(expected));
  });
});
