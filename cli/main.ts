#!/usr/bin/env node
import { errorMessage } from "../server/lib/log.js";
import type { Action, CommandRow } from "./command-table.js";
import { fail, printError } from "./output.js";
import { plainCall } from "./plain-call.js";
import { installProcessHooks, surviveErrors } from "./process-hooks.js";

// Agents wait for some of these commands at every step. So the command is found before anything else is loaded, and
// only what it needs is loaded.
const words = process.argv.slice(2);
const plain = plainCall(words);
installProcessHooks({ isSilent: plain?.row.isHook });
run().catch(fail);

async function run(): Promise<void> {
  // Parse the words before anything reads the data directory, so that the help works even if that is damaged.
  const call = plain ?? (await import("./parser.js")).parseCommandLine(words);
  if (!call) return;
  const { row, input } = call;
  if (row.isService || row.isHook) surviveErrors();
  const action = await prepare(row);
  await action(...input);
}

async function prepare(row: CommandRow): Promise<Action> {
  if (row.isHook || row.startUp === "none" || row.startUp === "own") return row.load();
  const starting = import("./start-up.js").then(({ startUp }) => startUp(row.path));
  if (row.startUp !== "optional") return row.load(await starting);
  await starting.catch((error) => printError(errorMessage(error)));
  return row.load();
}
