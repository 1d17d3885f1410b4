// Stands in for one external program: `node tool.mjs <sandbox> <tool> <words of the call…>`.
import { appendFileSync, closeSync, openSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { docker } from "./docker.mjs";
import { gh } from "./gh.mjs";
import { secretTool, security } from "./keychain.mjs";
import { ssh } from "./ssh.mjs";
import { readState } from "./state.mjs";

const [root = "", tool = "", ...args] = process.argv.slice(2);

/** An exit code that none of the real programs has. */
const UNKNOWN_CALL = 97;

const nothingFound = () => ({ exit: 1 });
const opened = (_, words) => (words.length === 1 ? { exit: 0 } : undefined);

/** What tools return if the test has set no answer. Undefined for calls that they don't know. */
const builtIn = {
  // Finds nothing. A test's sandbox has no other process that matches, and the user's own processes must not be ended.
  pgrep: nothingFound,
  pkill: nothingFound,
  "xdg-open": opened,
  open: opened,
  firefox: opened,
  "google-chrome": opened,
  docker,
  gh,
  security,
  "secret-tool": secretTool,
  ssh,
};

const answer = answerOfTest();
const call = { tool, args, cwd: process.cwd(), env: Object.keys(process.env).sort(), pid: process.pid };
if (answer?.readInput) call.input = readFileSync(0, "utf8");
appendFileSync(join(root, "calls.jsonl"), `${JSON.stringify(call)}\n`);

const reply = answer ?? (await builtIn[tool]?.(root, args));
if (!reply) {
  process.stderr.write(`The stand-in for ${tool} has no answer to: ${[tool, ...args].join(" ")}\n`);
  process.exitCode = UNKNOWN_CALL;
} else {
  if (reply.delayMs) await new Promise((resolve) => setTimeout(resolve, reply.delayMs));
  process.stdout.write(reply.stdout ?? "");
  process.stderr.write(reply.stderr ?? "");
  process.exitCode = reply.exit ?? 0;
  if (reply.hang) setInterval(() => {}, 60_000);
}

/** Returns the latest answer that fits and isn't used up. */
function answerOfTest() {
  const answers = readState(join(root, "answers.json")) ?? [];
  return answers
    .reverse()
    .find(
      (entry) =>
        entry.tool === tool &&
        (entry.args ?? []).every((word, index) => args[index] === word) &&
        (entry.words ?? []).every((word) => args.includes(word)) &&
        (entry.times === undefined || takeTurn(entry)),
    );
}

/**
 * Counts the uses of an answer, and returns false if it is used up. Each use is a file that only one call can create,
 * because calls may run in parallel.
 */
function takeTurn({ id, times }) {
  for (let turn = 0; turn < times; turn += 1) {
    try {
      closeSync(openSync(join(root, `answer-${id}-${turn}`), "wx"));
      return true;
    } catch (error) {
      if (error.code !== "EEXIST") throw error;
    }
  }
  return false;
}
