/*
 * Runs `typePrompt` against a simulated terminal under fake timers. Each test passes a callback
 * that plays the agent: it receives what is written and schedules the screens that follow. The
 * results compare the exact sequence of pastes and Enters, because one too many could repeat a
 * prompt or answer a question.
 */
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { typePrompt } from "./type-prompt.js";
import { TypingTerminal } from "./typing-terminal.js";

/**
 * The escape sequences mark a bracketed paste, so the text arrives as one piece and is distinct
 * from the "\r" that sends it.
 */
const PASTE = "\u001b[200~Fix the login\u001b[201~";
const rule = "─".repeat(40);
/**
 * The arrow must stand directly below a rule, or `readAgentInput` finds no box here.
 */
const box = (text = "") => ["● Welcome", rule, `❯ ${text}`, rule].join("\n");
const question = [" Run it?", "", " ❯ 1. Yes", "   2. No", "", " Esc to cancel"].join("\n");

let log: ReturnType<typeof vi.spyOn>;
beforeEach(() => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  log = vi.spyOn(console, "error").mockReturnValue();
});

let pid = 0;
let start = 0;

/** Types into a terminal whose screen the test controls. Returns the result and what was written to the terminal. */
async function type(
  first: string,
  onWrite: (text: string, show: (screen: string, inMs?: number) => void) => void,
) {
  let screen = first;
  let isAlive = true;
  const written: string[] = [];
  // All runs share the id "card", and `typePrompt` remembers terminals without a box by id and
  // process id. A new number keeps one test's entry from matching in the next.
  const process = ++pid;
  const show = (next: string, inMs = 0) => {
    // Even a delay of 0 goes through a timer, so the screen changes after the write has returned,
    // not during it.
    setTimeout(() => {
      isAlive = next !== "ended";
      if (isAlive) screen = next;
    }, inMs);
  };
  const terminal = new TypingTerminal(
    {
      isAlive: () => isAlive,
      getPid: () => process,
      screenText: () => screen,
      brightText: () => screen,
      handTyping: () => ({ count: 0, isUnsent: false }),
      tailText: () => screen,
      quietFor: () => false,
      endScrolling: async () => {},
      onDataLive: () => () => {},
      async paste(_, text) {
        written.push(text);
        onWrite(text, show);
      },
      write(_, text) {
        written.push(text);
        onWrite(text, show);
      },
    },
    "card",
  );
  // The empty text stands for the start, before anything is written, and lets a test schedule
  // screens from time 0.
  onWrite("", show);
  const typed = typePrompt(terminal, "Fix the login");
  start = Date.now();
  let result: boolean | undefined;
  void typed.then((value) => {
    result = value;
  });
  // Time moves only here, in steps of 50 ms, until the promise settles.
  while (result === undefined) await vi.advanceTimersByTimeAsync(50);
  return {
    result,
    written,
    seconds: Math.round((Date.now() - start) / 1000),
    logged: log.mock.calls.flat().join("\n"),
  };
}

it("types without a box after 15 s, and again if the box appears later without the text", async () => {
  const answer = await type("Loading", (text, show) => {
    if (text === "") show(box(), 20_000);
    else if (text === "\r") show(box());
    else if (Date.now() - start > 20_000) show(box("Fix the login"));
  });
  // The first paste at 15 s gets no reaction. The empty box appears at 20 s, and once it has
  // stayed unchanged for a second the text is pasted again.
  expect(answer).toMatchObject({ result: true, written: [PASTE, PASTE, "\r"] });
  expect(answer.logged).toBe("[session] card: no input box showed within 15s; typing the prompt anyway");
});

it("doesn't press Enter if the text never appears", async () => {
  const answer = await type(box(), () => {});
  expect(answer).toMatchObject({ result: false, written: [PASTE], seconds: 30 });
  expect(answer.logged).toContain(
    "so Enter was not sent and the prompt stays recorded. The screen ends:\n● Welcome\n",
  );
});

it("presses Enter again if the first one had no effect", async () => {
  const answer = await type(box(), (text, show) => text === PASTE && show(box("Fix the login")));
  expect(answer).toMatchObject({ result: true, written: [PASTE, "\r", "\r"] });
});

// The question comes after 300 ms, before the box has been unchanged for the 500 ms that Enter
// requires. Waiting at a question has no time limit, so 40 s is fine, and the text found in the
// box then makes a second paste unnecessary.
it("ignores a question that appears after typing, and afterwards only presses Enter", async () => {
  const answer = await type(box(), (text, show) => {
    if (text === "\r") show(box());
    if (text !== PASTE) return;
    show(box("Fix the login"));
    show(question, 300);
    show(box("Fix the login"), 40_000);
  });
  expect(answer).toMatchObject({ result: true, written: [PASTE, "\r"] });
});

// The text was seen and is gone at 400 ms, before Enter was due, which counts as sent.
it("succeeds if a person presses Enter first", async () => {
  const answer = await type(box(), (_, show) => {
    show(box("Fix the login"));
    show(box(), 400);
  });
  expect(answer).toMatchObject({ result: true, written: [PASTE] });
});

it("gives up when the agent ends before Enter", async () => {
  const answer = await type(box(), (_, show) => show("ended", 400));
  expect(answer).toMatchObject({ result: false, written: [PASTE] });
});
