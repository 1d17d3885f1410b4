import { beforeEach, describe, expect, it } from "vitest";
import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { SavedText, TakenBack } from "./saved-text.js";

/** A server that answers when it is told to. */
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
        calls.push({
          text,
          answer: async (error) => {
            if (error) reject(new Error(error));
            else {
              field.stored = text;
              resolve(undefined);
            }
            await new Promise((done) => setTimeout(done));
          },
        });
      }),
  };
});

const shown = () => field.state.draft ?? field.stored;
const sent = () => calls.map(({ text }) => text);
const write = (text: string) => {
  field.enter();
  field.type(text);
};

describe("a field that saves when it is left", () => {
  it("sends a changed text once, and then follows what is stored", async () => {
    write(" new ");
    field.leave();
    field.leave();
    expect(sent()).toEqual(["new"]);
    expect(shown()).toBe(" new ");
    await calls[0]?.answer();
    field.stored = "changed in another window";
    expect(shown()).toBe("changed in another window");
  });

  it("says what the text began from, and takes the place of another one only once somebody insists", async () => {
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
    // Also on the page that comes after a reload.
    const next = new SavedText();
    next.rules = field.rules;
    next.stored = "theirs";
    if (field.left) next.resume(field.left);
    expect(next.state).toMatchObject({ draft: "mine", isClash: true });
    next.insist();
    expect(await next.send()).toBeNull();
    expect(began).toEqual(["old", "theirs"]);
  });

  it.each([
    ["sent", "old", ["mine"], false],
    ["shown beside what somebody else has stored since", "theirs", [], true],
  ])("that was left by a closed tab is %s", (_, stored, expected, isClash) => {
    write("mine");
    const { left } = field;
    const next = new SavedText();
    next.rules = field.rules;
    next.stored = stored;
    if (left) next.resume(left);
    next.open();
    expect([sent(), next.state.isClash, next.state.draft]).toEqual([expected, isClash, "mine"]);
    next.insist();
    expect(sent()).toEqual(["mine"]);
  });

  it("sends nothing for blanks around the stored text", () => {
    write(" old  ");
    field.leave();
    expect(sent()).toEqual([]);
    expect(shown()).toBe("old");
  });

  it("keeps what is typed while an answer is on its way", async () => {
    write("first");
    field.leave();
    write("second");
    await calls[0]?.answer();
    expect(shown()).toBe("second");
    field.leave();
    expect(sent()).toEqual(["first", "second"]);
  });

  it("sends nothing when it was only looked at, though the text has changed elsewhere meanwhile", () => {
    field.enter();
    field.stored = "changed in another window";
    field.leave();
    expect([sent(), shown()]).toEqual([[], "changed in another window"]);
  });

  it("sends the old text again when another one is on its way", async () => {
    write("new");
    field.leave();
    write("old");
    field.leave();
    await calls[0]?.answer();
    await calls[1]?.answer();
    expect([sent(), shown()]).toEqual([["new", "old"], "old"]);
  });

  it("sends the old text again before the page has drawn the new one", async () => {
    const saved: string[] = [];
    field.rules = { reportLost: () => {}, save: async (text) => saved.push(text) };
    write("new");
    field.leave();
    await new Promise((done) => setTimeout(done));
    write("old");
    field.leave();
    expect(saved).toEqual(["new", "old"]);
  });

  it("takes over the form in which the server stored a text", async () => {
    write("A, b");
    field.leave();
    field.enter();
    await calls[0]?.answer();
    field.stored = "a";
    field.leave();
    expect([sent(), shown()]).toEqual([["A, b"], "a"]);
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
    expect(field.state.error).toBeNull();
    await calls[1]?.answer();
    expect([sent(), shown()]).toEqual([["bad", "bad"], "bad"]);
  });

  it("does not let an older refusal replace a newer answer", async () => {
    write("first");
    field.leave();
    write("second");
    field.leave();
    await calls[1]?.answer();
    await calls[0]?.answer("Too late");
    expect([shown(), field.state.error]).toEqual(["second", null]);
  });
});

describe("a field that goes while it has the focus", () => {
  it("is saved, and tells a refusal elsewhere", async () => {
    write("typed at the last moment");
    field.close();
    expect(sent()).toEqual(["typed at the last moment"]);
    await calls[0]?.answer("The server said no.");
    expect(lost).toEqual(["The server said no."]);
  });

  it("sends neither an untouched text nor one that was refused already", async () => {
    field.enter();
    field.close();
    expect(sent()).toEqual([]);
    write("bad");
    field.leave();
    await calls[0]?.answer("No.");
    field.close();
    expect(sent()).toEqual(["bad"]);
  });
});

describe("a text that is kept longer than its field", () => {
  it("is there again with the reason when it was refused, and is tried again by what needs it stored", async () => {
    write("taken");
    field.close();
    // The page showed it as stored while it was on its way.
    field.stored = "taken";
    const first = expect(field.store()).rejects.toThrow("That name is taken.");
    await calls[0]?.answer("That name is taken.");
    await first;
    // Whoever waits tells it.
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
    await field.store();
    expect(calls).toHaveLength(2);
  });

  it("shows what is stored once the user has thought better of it", async () => {
    field.rules = {
      reportLost: (sentence) => lost.push(sentence),
      save: () => Promise.reject(new TakenBack("Nothing was changed.")),
    };
    write("/elsewhere");
    field.leave();
    await expect(field.store()).rejects.toThrow("Nothing was changed.");
    expect([shown(), field.state.error]).toEqual(["old", null]);
    await field.store();
  });

  it("waits until it is complete", async () => {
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

it("forgets a secret once it is stored, and takes the same one again", async () => {
  const secret = new SavedText(undefined, true);
  const saved: string[] = [];
  secret.rules = { reportLost: () => {}, save: async (text) => saved.push(text) };
  for (const text of [" key ", "key", "  "]) {
    secret.enter();
    secret.type(text);
    await secret.store();
    expect(secret.state.draft).toBe("");
    secret.leave();
  }
  expect([saved, secret.state.draft]).toEqual([["key", "key"], null]);
});
