import { spawn } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { flagValue } from "./command-line.mjs";
import { configFolder } from "./conversation.mjs";

const TIME_LIMIT_MS = 60_000;

/** Events whose hooks can be limited to some tools or kinds of notifications. */
const MATCHED = new Set(["PreToolUse", "PostToolUse", "Notification"]);

/**
 * @typedef {{ matcher?: string, hooks?: { type?: string, command?: string }[] }} Group
 * @typedef {{ blocked: boolean, reason: string }} Verdict
 */

/** The hook commands from all settings files that apply, as they were when the agent started. */
export class Hooks {
  /** @type {Record<string, unknown>[]} */
  #settings = [];

  /**
   * @param {import("./steering.mjs").Steering} steering
   * @param {import("./conversation.mjs").Conversation} conversation
   * @param {import("./command-line.mjs").CommandLine} line
   */
  constructor(steering, conversation, line) {
    this.steering = steering;
    this.conversation = conversation;
    this.folder = conversation.folder;
    this.skipsPermissions = line.given.has("--dangerously-skip-permissions");
    const sources = (flagValue(line, "--setting-sources") ?? "user,project,local").split(",");
    /** @type {Record<string, string>} */
    const files = {
      user: join(configFolder(), "settings.json"),
      project: join(this.folder, ".claude/settings.json"),
      local: join(this.folder, ".claude/settings.local.json"),
    };
    // A restricted run only uses settings from its command line.
    const read = line.given.has("--restricted") ? [] : sources.map((source) => files[source.trim()] ?? "");
    for (const file of read) this.#add(file);
    const extra = flagValue(line, "--settings");
    if (extra) this.#add(extra);
  }

  /** @param {string} fileOrText */
  #add(fileOrText) {
    try {
      const text = fileOrText.trimStart().startsWith("{") ? fileOrText : readFileSync(fileOrText, "utf8");
      this.#settings.push(JSON.parse(text));
    } catch (error) {
      if (/** @type {NodeJS.ErrnoException} */ (error).code === "ENOENT") return;
      this.steering.log("settings-error", { file: fileOrText, message: String(error) });
    }
  }

  /**
   * @param {string} event
   * @param {string} subject the tool's name, or the kind of notification
   */
  #commands(event, subject) {
    const commands = new Set();
    for (const settings of this.#settings) {
      const groups = /** @type {Record<string, Group[]> | undefined} */ (settings.hooks)?.[event] ?? [];
      for (const { matcher, hooks } of groups) {
        const every = !MATCHED.has(event) || !matcher || matcher === "*";
        if (!every && !new RegExp(`^(?:${matcher})$`).test(subject)) continue;
        for (const hook of hooks ?? [])
          if (hook.type === "command" && hook.command) commands.add(hook.command);
      }
    }
    return [...commands];
  }

  /**
   * Runs all hooks of an event in parallel and waits for them, as the agent does.
   *
   * @param {string} event
   * @param {Record<string, unknown>} facts
   * @param {string} [subject]
   * @returns {Promise<Verdict>}
   */
  async run(event, facts, subject = "") {
    const payload = JSON.stringify({
      session_id: this.conversation.id,
      transcript_path: this.conversation.file,
      cwd: this.conversation.folder,
      permission_mode: this.skipsPermissions ? "bypassPermissions" : "default",
      hook_event_name: event,
      ...facts,
    });
    const runs = await Promise.all(
      this.#commands(event, subject).map((command) => this.#start(event, command, payload)),
    );
    const refusal = runs.find((run) => run.exitCode === 2);
    return { blocked: refusal !== undefined, reason: refusal?.stderr.trim() ?? "" };
  }

  /**
   * @param {string} event
   * @param {string} command
   * @param {string} payload
   * @returns {Promise<{ exitCode: number | null, stderr: string }>}
   */
  #start(event, command, payload) {
    const began = Date.now();
    return new Promise((resolve) => {
      const child = spawn("/bin/sh", ["-c", command], {
        cwd: this.folder,
        env: { ...childEnvironment(this.conversation.id), CLAUDE_PROJECT_DIR: this.folder },
        timeout: TIME_LIMIT_MS,
      });
      let stdout = "";
      let stderr = "";
      child.stdout.setEncoding("utf8").on("data", (text) => {
        stdout += text;
      });
      child.stderr.setEncoding("utf8").on("data", (text) => {
        stderr += text;
      });
      // A hook may end without reading its input.
      child.stdin.on("error", () => {});
      child.stdin.end(payload);
      /** @param {number | null} exitCode */
      const finish = (exitCode) => {
        this.steering.log("hook", { name: event, command, exitCode, ms: Date.now() - began, stdout, stderr });
        resolve({ exitCode, stderr });
      };
      // The "close" event follows in this case too.
      child.on("error", (error) => {
        stderr += error.message;
      });
      child.on("close", finish);
    });
  }
}

/**
 * Returns the environment for all processes that the agent starts. It marks them, so that an agent among them knows
 * that it runs inside another one.
 *
 * @param {string} sessionId
 */
export function childEnvironment(sessionId) {
  return {
    ...process.env,
    CLAUDECODE: "1",
    CLAUDE_CODE_ENTRYPOINT: "cli",
    CLAUDE_CODE_SESSION_ID: sessionId,
  };
}
