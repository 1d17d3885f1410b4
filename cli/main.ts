#!/usr/bin/env node
import { COMMANDS } from "./command-table.js";
import { fail } from "./output.js";
import type { CommandCall } from "./parser.js";
import { installProcessHooks, surviveErrors } from "./process-hooks.js";

// Agents wait for some of these commands at every step they take. So the command is found before anything
// else is loaded, and what it does not need never is.
installProcessHooks();
run(process.argv.slice(2)).catch(fail);

async function run(words: readonly string[]): Promise<void> {
  // Comes before all that touches the data directory, so that help is there when that one is damaged.
  const call = bareCall(words) ?? (await import("./parser.js")).parseCommandLine(words);
  if (!call) return;
  const { row, input } = call;
  if (row.isService) surviveErrors();
  const { startUp } = await import("./start-up.js");
  const action = await row.load(await startUp(row.path));
  await action(...input);
}

/** A command that takes no words and was given none needs no parser. */
function bareCall(words: readonly string[]): CommandCall | null {
  const row = COMMANDS.find(({ path }) => path === words[0]);
  if (words.length !== 1 || !row || row.arguments || row.options) return null;
  return { row, input: [] };
}
