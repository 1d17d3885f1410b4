#!/usr/bin/env node
import { fail } from "./output.js";
import { plainCall } from "./plain-call.js";
import { installProcessHooks, surviveErrors } from "./process-hooks.js";

// Agents wait for some of these commands at every step they take. So the command is found before anything
// else is loaded, and what it does not need never is.
const words = process.argv.slice(2);
const plain = plainCall(words);
installProcessHooks({ isSilent: plain?.row.isHook });
run().catch(fail);

async function run(): Promise<void> {
  // Comes before all that touches the data directory, so that help is there when that one is damaged.
  const call = plain ?? (await import("./parser.js")).parseCommandLine(words);
  if (!call) return;
  const { row, input } = call;
  if (row.isService || row.isHook) surviveErrors();
  const action = row.isHook ? await row.load() : await row.load(await startUpFor(row.path));
  await action(...input);
}

async function startUpFor(path: string) {
  return (await import("./start-up.js")).startUp(path);
}
