import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { childEnvironment } from "./hooks.mjs";

/** How many lines of a command's output the agent shows. */
const SHOWN_LINES = 5;

/** Thrown if the user stops the turn with a key. */
export class Interrupted extends Error {}

/**
 * What the orders of a turn can use.
 *
 * @typedef {object} Turn
 * @property {import("./agent.mjs").Agent} agent
 * @property {Stage} stage
 * @property {AbortSignal} signal
 *
 * Where the turn's output goes: to a terminal, or into the answer of print mode.
 *
 * @typedef {object} Stage
 * @property {(text: string) => void} say
 * @property {(title: string, output: string[]) => void} showTool
 * @property {(lines: string[]) => void} print
 * @property {(bytes: string) => void} write
 * @property {(menu: import("./menu.mjs").Menu) => Promise<import("./menu.mjs").Choice | null>} ask null if the user
 * doesn't answer
 * @property {(code: number) => Promise<never>} leave
 */

/**
 * Uses a tool as the agent does: runs the hooks before and after it, and adds the call and its result to the
 * conversation.
 *
 * @param {Turn} turn
 * @param {string} name
 * @param {Record<string, unknown>} input
 * @param {() => Promise<string>} work returns the tool's output
 * @param {() => object | undefined} [resultOf] returns what the conversation stores in addition
 */
export async function callTool(turn, name, input, work, resultOf = () => undefined) {
  const { conversation, hooks } = turn.agent;
  const id = `toolu_${randomUUID().replaceAll("-", "").slice(0, 24)}`;
  const facts = { tool_name: name, tool_input: input, tool_use_id: id };
  const title = `${name}(${input.command ?? input.file_path ?? input.description ?? ""})`;
  conversation.assistant([{ type: "tool_use", id, name, input }]);
  const verdict = await hooks.run("PreToolUse", facts, name);
  stopIfInterrupted(turn.signal);
  const answer = verdict.blocked ? `Blocked by a hook: ${verdict.reason}` : await work();
  conversation.user([{ type: "tool_result", tool_use_id: id, content: answer }], resultOf());
  turn.stage.showTool(title, answer.split("\n").filter(Boolean).slice(0, SHOWN_LINES));
  stopIfInterrupted(turn.signal);
  if (!verdict.blocked) await hooks.run("PostToolUse", { ...facts, tool_response: { stdout: answer } }, name);
}

/**
 * @param {Turn} turn
 * @param {string} command
 * @param {() => Promise<void>} [askFirst]
 */
export function callShell(turn, command, askFirst) {
  return callTool(turn, "Bash", { command, description: "Run a command" }, async () => {
    await askFirst?.();
    return runShell(turn, command);
  });
}

/**
 * @param {Turn} turn
 * @param {string} command
 * @returns {Promise<string>}
 */
function runShell({ agent, signal }, command) {
  return new Promise((resolve) => {
    const child = spawn("/bin/sh", ["-c", command], {
      cwd: agent.conversation.folder,
      env: childEnvironment(agent.conversation.id),
      stdio: ["ignore", "pipe", "pipe"],
      detached: true,
    });
    let output = "";
    for (const stream of [child.stdout, child.stderr]) {
      stream.setEncoding("utf8").on("data", (text) => {
        output += text;
      });
    }
    const stop = () => {
      try {
        if (child.pid) process.kill(-child.pid, "SIGTERM");
      } catch {
        // It has just ended by itself.
      }
    };
    signal.addEventListener("abort", stop, { once: true });
    child.on("error", (error) => {
      output += error.message;
    });
    child.on("close", (exitCode) => {
      signal.removeEventListener("abort", stop);
      agent.steering.log("command", { command, exitCode, output });
      resolve(exitCode === 0 ? output : `${output}\nExit code ${exitCode}`);
    });
  });
}

/**
 * @param {number} ms
 * @param {AbortSignal} signal
 * @returns {Promise<void>}
 */
export function pause(ms, signal) {
  return new Promise((resolve, reject) => {
    if (signal.aborted) return reject(new Interrupted());
    const stop = () => {
      clearTimeout(timer);
      reject(new Interrupted());
    };
    const timer = setTimeout(() => {
      signal.removeEventListener("abort", stop);
      resolve();
    }, ms);
    signal.addEventListener("abort", stop, { once: true });
  });
}

/** @param {AbortSignal} signal */
export function stopIfInterrupted(signal) {
  if (signal.aborted) throw new Interrupted();
}
