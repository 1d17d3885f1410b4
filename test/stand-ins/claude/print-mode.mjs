import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { setTimeout as sleep } from "node:timers/promises";
import { Agent, StartRefused } from "./agent.mjs";
import { flagValue } from "./command-line.mjs";
import { isSignedIn } from "./subcommands.mjs";

/** @typedef {import("./control.ts").PrintAnswer} PrintAnswer */

/**
 * Answers one prompt without a terminal.
 *
 * @param {import("./steering.mjs").Steering} steering
 * @param {import("./command-line.mjs").CommandLine} line
 * @returns {Promise<number>} the exit code
 */
export async function answerOnce(steering, line) {
  const began = Date.now();
  const settings = steering.settings();
  const agent = new Agent(steering, line);
  const input = settings.leaveInputUnread ? "" : await readInput(line.words.length > 0);
  const prompt = [...line.words, input.trim()].filter(Boolean).join("\n");
  if (!prompt && !settings.leaveInputUnread) {
    throw new StartRefused(
      "Error: Input must be provided either through stdin or as a prompt argument when using --print",
    );
  }
  const system = flagValue(line, "--append-system-prompt") ?? "";
  const answers = settings.printAnswers ?? [];
  const index = answers.findIndex(
    (answer) => contains(prompt, answer.match) && contains(system, answer.system),
  );
  /** @type {PrintAnswer} */
  const chosen = isSignedIn(steering)
    ? (answers[index] ?? {})
    : { fail: "Not logged in · Please run /login" };
  steering.log("print", { prompt, system, answer: index });
  await sleep(chosen.delayMs ?? 0);

  const said = chosen.fail ?? (await work(agent, prompt, chosen));
  const failed = chosen.fail !== undefined;
  const { conversation } = agent;
  const usage = chosen.usage ?? conversation.usage();
  const envelope = {
    type: "result",
    subtype: failed ? "error_during_execution" : "success",
    is_error: failed,
    duration_ms: Date.now() - began,
    num_turns: 1,
    result: said,
    session_id: conversation.id,
    total_cost_usd: 0.0123,
    usage,
    modelUsage: {
      [conversation.model]: { inputTokens: usage.input_tokens, outputTokens: usage.output_tokens },
    },
    permission_denials: [],
    ...(line.given.has("--json-schema") && !failed ? { structured_output: parsed(said) } : {}),
    uuid: randomUUID(),
  };
  const format = flagValue(line, "--output-format") ?? "text";
  const message = { role: "assistant", content: [{ type: "text", text: said }] };
  const stream = [
    {
      type: "system",
      subtype: "init",
      session_id: conversation.id,
      cwd: conversation.folder,
      model: conversation.model,
    },
    { type: "assistant", session_id: conversation.id, message },
    envelope,
  ];
  const output = {
    text: said,
    json: JSON.stringify(envelope),
    "stream-json": stream.map((entry) => JSON.stringify(entry)).join("\n"),
  };
  if (chosen.stderr) process.stderr.write(`${chosen.stderr}\n`);
  process.stdout.write(chosen.stdout ?? `${output[/** @type {keyof typeof output} */ (format)]}\n`);
  if (chosen.childMs) {
    // Keeps the pipes open after the agent has ended.
    spawn("sleep", [String(chosen.childMs / 1000)], { stdio: "inherit", detached: true }).unref();
  }
  return chosen.exitCode ?? (failed ? 1 : 0);
}

/**
 * @param {Agent} agent
 * @param {string} prompt
 * @param {PrintAnswer} chosen
 */
async function work(agent, prompt, { answer, orders }) {
  /** @type {string[]} */
  const said = [];
  /** @type {import("./tools.mjs").Stage} */
  const stage = {
    say: (text) => said.push(text),
    showTool: () => {},
    print: () => {},
    write: () => {},
    ask: async () => null,
    leave: async (code) => process.exit(code),
  };
  const text = typeof answer === "string" || answer === undefined ? answer : JSON.stringify(answer);
  // If the test has set an answer, it replaces the orders in the prompt.
  const given = { orders: orders ?? (text === undefined ? undefined : []), reply: text };
  await agent.takeTurn(prompt, stage, new AbortController().signal, given);
  return said.at(-1) ?? "";
}

/** @param {boolean} hasPrompt */
async function readInput(hasPrompt) {
  if (process.stdin.isTTY) return "";
  // If the prompt is an argument, the caller may never close the input.
  const limit = hasPrompt ? setTimeout(() => process.stdin.destroy(), 300) : undefined;
  let text = "";
  try {
    for await (const chunk of process.stdin.setEncoding("utf8")) text += chunk;
  } catch {
    // The timer above has closed the input.
  }
  clearTimeout(limit);
  return text;
}

/**
 * @param {string} text
 * @param {string | undefined} word
 */
function contains(text, word) {
  return word === undefined || text.toLowerCase().includes(word.toLowerCase());
}

/** @param {string} text */
function parsed(text) {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}
