/*
 * Checks how the text of a terminal screen becomes a question with options, and how it becomes the
 * state working, waiting or idle. Screens are plain strings joined from rows, so no terminal or
 * agent has to run. The parser cases come first, and they also fix what a question's id depends
 * on. The state cases then combine such a question with signs of work and the time since the last
 * output.
 */
import { describe, expect, it } from "vitest";
import { parseScreenPrompt, ScreenReader, screenActivityState } from "./agent-screen.js";

const screen = (...rows: string[]) => rows.join("\n");

describe("parseScreenPrompt", () => {
  it("reads a numbered menu in its box", () => {
    const prompt = parseScreenPrompt(
      screen(
        "╭────────────────────────────────────────╮",
        "│ Bash command                           │",
        "│                                        │",
        "│ Do you want to proceed?                │",
        "│   1. Yes                               │",
        "│ ❯ 2. Yes, and always allow commands in │",
        "│      this folder                       │",
        "│   3. No, and tell Claude what to do    │",
        "│      differently (esc)                 │",
        "╰────────────────────────────────────────╯",
      ),
    );
    // `cursor` counts from 0, unlike the numbers on the screen, so an arrow at "2." gives 1.
    expect(prompt).toMatchObject({ kind: "numbered", question: "Do you want to proceed?", cursor: 1 });
    expect(prompt?.options).toEqual([
      { n: 1, label: "Yes", detail: "", freeText: false },
      { n: 2, label: "Yes, and always allow commands in this folder", detail: "", freeText: false },
      { n: 3, label: "No, and tell Claude what to do differently (esc)", detail: "", freeText: true },
    ]);
  });

  it("distinguishes a wrapped label from the explanation below it", () => {
    const wide = "─".repeat(40);
    // The rows below "Red" start in the same column as a wrapped label would, so indentation can't
    // tell them apart. But "Red" leaves most of the 40 columns free, whereas the labels in the box
    // above break where the next word no longer fits. The second rule must not end the menu,
    // either.
    const prompt = parseScreenPrompt(
      screen(
        wide,
        "Which colour?",
        "",
        "❯ 1. Red",
        "     a warm one",
        "     with a past",
        wide,
        "  2. Type something.",
        "",
        "Enter to select",
      ),
    );
    expect(prompt?.options).toEqual([
      { n: 1, label: "Red", detail: "a warm one with a past", freeText: false },
      { n: 2, label: "Type something.", detail: "", freeText: true },
    ]);
  });

  it("reads a dialog without numbers", () => {
    const rows = [
      "Do you trust this folder?",
      "",
      "   No, exit",
      " ❯ Yes, I accept",
      "",
      " Enter to confirm",
    ];
    expect(parseScreenPrompt(screen(...rows))).toMatchObject({
      kind: "dialog",
      question: "Do you trust this folder?",
      options: [{ n: null, label: "No, exit" }, { label: "Yes, I accept" }],
      cursor: 1,
    });
  });

  // Each screen misses being a question by one detail, for example numbers that jump from 2 to 4,
  // or a footer that is too far below the choices.
  it.each([
    ["a menu right under a rule", ["─────", "❯ 1. Yes", "  2. No"]],
    ["a blank row above the arrow", ["Sure?", "  1. Yes", "", "❯ 2. No"]],
    ["a single option", ["Sure?", "❯ 1. Yes"]],
    ["numbers out of order", ["Sure?", "  1. Yes", "  2. No", "❯ 4. Maybe"]],
    ["text to the left between the options", ["Sure?", "  1. Yes", "or", "❯ 2. No"]],
    ["choices without a footer near them", ["Sure?", "❯ Yes", "  No", "", "", "", "Esc to cancel"]],
    ["a single choice", ["Sure?", "❯ Yes", "Esc to cancel"]],
    ["the input box", ["─────", "❯ 1. is a list", "─────"]],
    ["nothing", [""]],
  ])("finds no question in %s", (_, rows) => {
    expect(parseScreenPrompt(screen(...rows))).toBeNull();
  });

  it("reads what the question is about, and never confuses two commands", () => {
    const ask = (command: string, { width = 60, above = ["● Let me see", ""], arrow = 0 } = {}) => {
      // The command has 53 characters. With a width of 60 it fits in one row of 54, and with a
      // width of 30 it takes three rows of up to 24.
      const rows = command.match(new RegExp(`.{1,${width - 6}}`, "g")) ?? [];
      const answers = [" 1. Yes", " 2. No"].map((label, at) => (at === arrow ? " ❯" : "  ") + label);
      const box = ["─".repeat(width), " Bash command", "", ...rows.map((row) => `   ${row}`), ""];
      return parseScreenPrompt(screen(...above, ...box, " Do you want to proceed?", ...answers));
    };
    const command = "rm -rf public/uploads && git push --force origin main";
    const prompt = ask(command);
    expect(prompt).toMatchObject({
      subject: ["Bash command", "", `  ${command}`, "", "Do you want to proceed?"],
      isCut: false,
    });
    // Neither the wrapping, the arrow nor the text above the box may change the id, because they
    // can change while the question stays the same.
    expect([ask(command, { width: 30, arrow: 1 })?.id, ask(command, { above: [] })?.id]).toEqual([
      prompt?.id,
      prompt?.id,
    ]);
    // `answerPrompt` compares ids before it types, so with equal ids an answer meant for one
    // command could approve another.
    expect(ask("ls public")?.id).not.toBe(prompt?.id);
    // Here the rule and the title above the command are gone, so the subject holds only the rows
    // that are left, and `isCut` tells that there may be more.
    const cut = parseScreenPrompt(
      screen(`   ${command}`, "", " Do you want to proceed?", " ❯ 1. Yes", "   2. No"),
    );
    expect(cut).toMatchObject({ isCut: true, subject: [`  ${command}`, "", "Do you want to proceed?"] });
  });

  it("keeps a question's id as long as its text stays the same", () => {
    const ask = (...options: string[]) => parseScreenPrompt(screen("Sure?", ...options))?.id;
    const id = ask("❯ 1. Yes", "  2. No");
    expect(id).toMatch(/^[0-9a-f]{16}$/);
    // `answerPrompt` moves the arrow and then looks for the same id again, so it would give up if
    // the arrow counted.
    expect(ask("  1. Yes", "❯ 2. No")).toBe(id);
    expect(ask("❯ 1. Yes", "  2. Never")).not.toBe(id);
  });
});

const menu = screen("Sure?", "❯ 1. Yes", "  2. No");

describe("screenActivityState", () => {
  // The limit of 60,000 ms still counts as working, and one more millisecond doesn't. A sign of
  // work also wins over a menu on the same screen. Rows are tested one by one, so the "}" above
  // "Loading…" isn't taken for a spinner's symbol.
  it.each([
    ["working", "✻ Pondering… (12s · ↓ 480 tokens · esc to interrupt)", 0],
    ["working", "✻ Pondering… (1h 2m 3s · thinking)", 60_000],
    ["working", "· Half-done…", 0],
    ["working", screen("(ESC to interrupt)", menu), 0],
    ["idle", "✻ Pondering… (12s)", 60_001],
    ["idle", "> Pondering… (12s)", 0],
    ["idle", "✻ pondering… (12s)", 0],
    ["idle", "✻ Pondering… about it", 0],
    ["idle", screen("}", "Loading…"), 0],
    ["waiting", menu, 0],
  ])("is %s for %j after %i ms", (expected, text, quietMs) => {
    expect(screenActivityState(text, quietMs)).toBe(expected);
  });
});

// `isIdle` takes no time, so the spinner counts here at any age, although `screenActivityState`
// ignores it after a minute.
it.each([
  ["the input box alone", "─────\n❯\n─────", true],
  ["a question", menu, false],
  ["a sign of work, however old", "✻ Pondering… (12s)", false],
  ["a program that has drawn nothing yet", "\n\n", false],
])("checks whether an agent with %s is idle", (_, text, expected) => {
  expect(new ScreenReader().isIdle(text)).toBe(expected);
});
