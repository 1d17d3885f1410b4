/*
 * Covers two layers: turning one message into a single line, and picking the first real prompt
 * from a transcript. The second part builds transcript lines as JSON and parses them with the real
 * parser, so it also depends on how entries are read.
 */
import { describe, expect, it } from "vitest";
import { parseEntries } from "../../agents/conversation/entry.js";
import { firstUserPrompt, promptSummary } from "./prompt-summary.js";

const command = (name: string, args: string) =>
  `<command-message>x</command-message>\n<command-name>${name}</command-name>\n<command-args>${args}</command-args>`;

// The limit of 300 characters includes the ellipsis: 400 characters become 299 plus "…", while
// exactly 300 stay unchanged.
it.each([
  ["a message in lines", "  Fix the\n\n  menu\t please ", "Fix the menu please"],
  ["a command", command("/review", "src/a.php\nsrc/b.php"), "/review src/a.php src/b.php"],
  ["a command without words", "<command-name>/compact</command-name>", "/compact"],
  ["a long message", "x".repeat(400), `${"x".repeat(299)}…`],
  ["a message that just fits", "x".repeat(300), "x".repeat(300)],
  ["white space", " \n ", null],
  ["a line for the shell", "<bash-input>ls</bash-input>", null],
  ["what a command printed", "<local-command-stdout>x</local-command-stdout>", null],
  ["an interruption", "[Request interrupted by user]", null],
])("summarizes %s", (_, text, expected) => {
  expect(promptSummary(text)).toBe(expected);
});

describe("the first prompt of a transcript", () => {
  const line = (content: unknown, fields = {}) =>
    JSON.stringify({ type: "user", message: { content }, ...fields });
  const firstPromptIn = (lines: readonly string[]) => firstUserPrompt(parseEntries(lines.join("\n")));
  const text = (words: string) => ({ type: "text", text: words });
  // Each line must be passed over for its own reason, such as broken JSON, a tool result, a meta
  // or sidechain flag, or a setup command.
  const noise = [
    '{broken "user"',
    "null",
    line([{ type: "tool_result", content: "x" }, text("tool")]),
    line("meta", { isMeta: true }),
    line("sub-agent", { isSidechain: true }),
    JSON.stringify({ type: "assistant", message: { role: "user", content: "no" } }),
    line(command("/rename", "Research")),
    line(command("/color", "red")),
    line(command("/clear", "")),
    line(7),
  ];

  it("is the first one that the user wrote for the agent", () => {
    // The image part is dropped and the two texts are joined with a space. "Later" shows that the
    // search stops at the first prompt.
    expect(firstPromptIn([...noise, line([text("Do"), { type: "image" }, text("it")]), line("Later")])).toBe(
      "Do it",
    );
    // The noise alone gives null, so none of its lines counts as a prompt.
    expect(firstPromptIn(noise)).toBeNull();
  });
});
