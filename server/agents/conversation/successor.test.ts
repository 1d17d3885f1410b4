import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { openSandbox } from "../../../test/bench/index.js";
import { agentProjectDir } from "./find-conversation.js";
import { isSuccessor, successorsOf } from "./successor.js";

const said = (speaker: string, content: string) => JSON.stringify({ type: speaker, message: { content } });
const clear = said("user", "<command-name>/clear</command-name>");
const rename = said("user", "<command-name>/rename</command-name>\n<command-args>Shop</command-args>");
const earlier = [rename, said("user", "Fix the login"), said("assistant", "Done.")];

it.each<[string, string[], boolean]>([
  ["one that begins with all that was said", [...earlier, said("user", "And now?")], true],
  ["one that begins with /clear", [clear, said("user", "Fix the menu")], true],
  ["one that only begins alike", [rename, said("user", "Fix the menu")], false],
  ["one that says less", earlier.slice(0, 2), false],
  ["one without words", ["{}"], false],
])("checks whether an agent continued in %s: %s", async (_, lines, expected) => {
  const sandbox = openSandbox({ apply: true });
  const folder = await agentProjectDir(sandbox.home);
  mkdirSync(folder, { recursive: true });
  const write = (id: string, text: readonly string[]) => {
    writeFileSync(join(folder, `${id}.jsonl`), `${text.join("\n")}\n`);
  };
  write("old", earlier);
  write("new", lines);
  expect(await successorsOf(join(folder, "old.jsonl"))).toEqual(expected ? ["new"] : []);
  expect(await isSuccessor(sandbox.home, "old", "new")).toBe(expected);
});
