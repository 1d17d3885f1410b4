import { beforeEach, describe, expect, it } from "vitest";
import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { SaveCancelled, SavedText } from "./saved-text.js";

/** The requests to a server that responds only when the test tells it to. */
let calls: { text: string; answer: (error?: string) => Promise<void> }[];
let lost: string[];
let field: SavedText;

beforeEach(() => {
  calls = [];
  lost = [];
  field = new SavedText();
  field.stored = "old";
  field.rules = {
    reportLost: (sentence) => lost.push(sentence),
    save: (text) =>
      new Promise((resolve, reject) => {
        // The function passed to a promise runs at once, so `sent()` lists the text directly after
        // `leave`, without an await.
        calls.push({
          text,
          answer: async (error) => {
            if (error) reject(new Error(error));
            else {
              // Must come before `resolve`, because a save must not resolve before `stored` has
              // the new value.
              field.stored = text;
              resolve(undefined);
            }
            // Lets the promise callbacks in `SavedText` finish, so that the test sees the state
            // after the response.
            await new Promise((done) => setTimeout(done));
          },
        });
      }),
  };
});

/**
 * The same rule by which `useSavedText` picks the value of its control.
 */
const shown = () => field.state.draft ?? field.stored;
const sent = () => calls.map(({ text }) => text);
/**
 * Leaves the focus in the field, so nothing is sent until the test calls `leave`, `close`, `send`
 * or `store`.
 */
const write = (text: string) => {
  field.enter();
  field.type(text);
};

describe("a field that saves when it is left", () => {
  it("saves a changed text once, and then shows what is stored", async () => {
    write(" new ");
    field.leave();
    // The open request already carries "new", so this call joins it instead of starting a second
    // one.
    field.leave();
    expect(sent()).toEqual(["new"]);
    expect(shown()).toBe(" new ");
    await calls[0]?.answer();
    field.stored = "changed in another window";
    expect(shown()).toBe("changed in another window");
  });

  it("sends the text that the change began from, and overwrites another change only if the user insists", async () => {
    const began: string[] = [];
    const cause = { type: CHANGED_ELSEWHERE, fields: ["text"] };
    const save = async (_: string, from: string) => {
      began.push(from);
      if (from === "old") throw Object.assign(new Error("Changed elsewhere."), { data: { cause } });
    };
    field.rules = { save, reportLost: () => {} };
    write("mine");
    field.stored = "theirs";
    expect(await field.send()).toBe("Changed elsewhere.");
    // The field must still show both versions after a reload.
    const next = new SavedText();
    next.rules = field.rules;
    next.stored = "theirs";
    if (field.left) next.resume(field.left);
    expect(next.state).toMatchObject({ draft: "mine", isClash: true });
    next.insist();
    // `insist` has already started the request. This call gets the same pending answer, which is
    // why `began` has two entries and not three.
    expect(await next.send()).toBeNull();
    expect(began).toEqual(["old", "theirs"]);
  });

  it.each([
    ["sent", "old", ["mine"], false],
    ["shown beside what somebody else has stored since", "theirs", [], true],
  ])("a text from a closed tab is %s", (_, stored, expected, isClash) => {
    write("mine");
    const { left } = field;
    const next = new SavedText();
    next.rules = field.rules;
    next.stored = stored;
    // The text began from "old". If "old" is still stored, `open` sends it. If "theirs" is stored,
    // `open` marks a clash and waits for `insist`.
    if (left) next.resume(left);
    next.open();
    expect([sent(), next.state.isClash, next.state.draft]).toEqual([expected, isClash, "mine"]);
    // In the first case the text is already on its way, so this must not send it twice.
    next.insist();
    expect(sent()).toEqual(["mine"]);
  });

  it("sends nothing if only surrounding spaces have changed", () => {
    write(" old  ");
    field.leave();
    expect(sent()).toEqual([]);
    expect(shown()).toBe("old");
  });

  it("keeps what is typed while it waits for a response", async () => {
    write("first");
    field.leave();
    write("second");
    // The draft is no longer the text that was sent, so the response updates what is stored but
    // doesn't reset the field.
    await calls[0]?.answer();
    expect(shown()).toBe("second");
    field.leave();
    expect(sent()).toEqual(["first", "second"]);
  });

  it("sends nothing if the user typed nothing, even if the text was changed elsewhere", () => {
    field.enter();
    field.stored = "changed in another window";
    // The draft "old" differs from what is stored now. Only the fact that nothing was typed
    // prevents it from overwriting the other change.
    field.leave();
    expect([sent(), shown()]).toEqual([[], "changed in another window"]);
  });

  it("sends the old text again while another one is being saved", async () => {
    write("new");
    field.leave();
    write("old");
    field.leave();
    await calls[0]?.answer();
    await calls[1]?.answer();
    expect([sent(), shown()]).toEqual([["new", "old"], "old"]);
  });

  it("sends the old text again before the page has rendered the new one", async () => {
    const saved: string[] = [];
    // This save never sets `stored`, so `SavedText` must set it to "new" itself. Otherwise "old"
    // would look unchanged and wouldn't be sent.
    field.rules = { reportLost: () => {}, save: async (text) => saved.push(text) };
    write("new");
    field.leave();
    await new Promise((done) => setTimeout(done));
    write("old");
    field.leave();
    expect(saved).toEqual(["new", "old"]);
  });

  it("shows a text in the form in which the server stored it", async () => {
    write("A, b");
    field.leave();
    field.enter();
    await calls[0]?.answer();
    field.stored = "a";
    // The draft "A, b" differs from the stored "a", but equals the text that was sent last, so it
    // counts as stored.
    field.leave();
    expect([sent(), shown()]).toEqual([["A, b"], "a"]);
    // Typing forgets the last successful save, so the same text counts as a change again.
    write("A, b");
    field.leave();
    expect(sent()).toHaveLength(2);
  });

  it("keeps a refused text with the reason, and tries again when it is left again", async () => {
    write("bad");
    field.leave();
    await calls[0]?.answer("No such folder: bad");
    expect([shown(), field.state.error]).toEqual(["bad", "No such folder: bad"]);
    field.enter();
    field.leave();
    // A new attempt clears the reason before its response arrives.
    expect(field.state.error).toBeNull();
    await calls[1]?.answer();
    expect([sent(), shown()]).toEqual([["bad", "bad"], "bad"]);
  });

  it("doesn't let an older refusal replace a newer response", async () => {
    write("first");
    field.leave();
    write("second");
    field.leave();
    await calls[1]?.answer();
    await calls[0]?.answer("Too late");
    expect([shown(), field.state.error]).toEqual(["second", null]);
  });
});

describe("a field that disappears while it has the focus", () => {
  it("saves its text, and reports a refusal elsewhere", async () => {
    write("typed at the last moment");
    // No field was opened, but the number of shown fields can't go below zero, so the text now
    // counts as gone.
    field.close();
    expect(sent()).toEqual(["typed at the last moment"]);
    await calls[0]?.answer("The server said no.");
    expect(lost).toEqual(["The server said no."]);
  });

  it("sends neither an untouched text nor one that was already refused", async () => {
    field.enter();
    field.close();
    expect(sent()).toEqual([]);
    write("bad");
    field.leave();
    await calls[0]?.answer("No.");
    // Unlike `leave`, `close` doesn't retry a text that was refused.
    field.close();
    expect(sent()).toEqual(["bad"]);
  });
});

describe("a text that outlives its field", () => {
  it("is kept with the reason if it was refused, and is sent again when something needs it stored", async () => {
    write("taken");
    field.close();
    // The page already showed the text as stored while it was being saved.
    field.stored = "taken";
    // Can't be awaited yet, because the answer comes below. `store` must already be waiting when
    // the refusal arrives, or the refusal would go to `reportLost`.
    const first = expect(field.store()).rejects.toThrow("That name is taken.");
    await calls[0]?.answer("That name is taken.");
    await first;
    // `store` has already thrown this error to its caller.
    expect(lost).toEqual([]);
    field.open();
    expect([shown(), field.state.error, field.unsent]).toEqual(["taken", "That name is taken.", "taken"]);
    const second = field.store();
    await calls[1]?.answer();
    await second;
    expect([sent(), shown(), field.state.error, field.unsent]).toEqual([
      ["taken", "taken"],
      "taken",
      null,
      null,
    ]);
    // The draft is null by now, so there is nothing to send.
    await field.store();
    expect(calls).toHaveLength(2);
  });

  it("is replaced by the stored text if the user cancels the save", async () => {
    field.rules = {
      reportLost: (sentence) => lost.push(sentence),
      save: () => Promise.reject(new SaveCancelled("Nothing was changed.")),
    };
    write("/elsewhere");
    field.leave();
    await expect(field.store()).rejects.toThrow("Nothing was changed.");
    expect([shown(), field.state.error]).toEqual(["old", null]);
    // Passes only if it doesn't throw: the cancelled text is gone, so nothing is sent again.
    await field.store();
  });

  it("isn't saved until it is complete", async () => {
    const halves = new SavedText((text) => text.includes("+"));
    const saved: string[] = [];
    halves.rules = { reportLost: () => {}, save: async (text) => saved.push(text) };
    halves.type("a");
    halves.close();
    expect([saved, halves.state.draft, halves.unsent]).toEqual([[], "a", null]);
    halves.type("a+b");
    await halves.store();
    expect(saved).toEqual(["a+b"]);
  });
});

it("forgets a secret once it is stored, and accepts the same one again", async () => {
  const secret = new SavedText(undefined, true);
  const saved: string[] = [];
  secret.rules = { reportLost: () => {}, save: async (text) => saved.push(text) };
  // The second text is the same key again, and the third is empty once trimmed, which equals the
  // empty stored text and isn't saved.
  for (const text of [" key ", "key", "  "]) {
    secret.enter();
    secret.type(text);
    await secret.store();
    expect(secret.state.draft).toBe("");
    secret.leave();
  }
  expect([saved, secret.state.draft]).toEqual([["key", "key"], null]);
});
