import { Background } from "./background.mjs";
import { flagValue, UsageError } from "./command-line.mjs";
import { Conversation, findConversation, newestConversation } from "./conversation.mjs";
import { Hooks } from "./hooks.mjs";
import { carryOut, ordersOf } from "./orders.mjs";
import { Interrupted, pause } from "./tools.mjs";

/** Thrown if the agent doesn't start. It prints the message and exits with code 1. */
export class StartRefused extends Error {}

/** An agent with its conversation, in a terminal or in print mode. */
export class Agent {
  /** Files that the agent wrote but hasn't committed yet. @type {Set<string>} */
  changed = new Set();
  ignoresHangUp = false;
  /** Called when background work has ended, because the agent then continues by itself. */
  onWake = () => {};

  /**
   * @param {import("./steering.mjs").Steering} steering
   * @param {import("./command-line.mjs").CommandLine} line
   */
  constructor(steering, line) {
    this.steering = steering;
    this.projectFolder = process.cwd();
    this.conversation = openConversation(steering, line);
    this.hooks = new Hooks(steering, this.conversation, line);
    this.background = new Background(async (task) => {
      if (task.type === "subagent") await this.subagentStopped();
      if (task.type !== "monitor") this.onWake();
    });
  }

  /** Starts a new conversation, as if the agent had just been started. */
  clear() {
    const { version, model, kept } = this.conversation;
    this.conversation = new Conversation({ folder: this.projectFolder, version, model, kept });
    this.hooks.conversation = this.conversation;
  }

  async subagentStopped() {
    const facts = {
      stop_hook_active: false,
      agent_type: "general-purpose",
      background_tasks: this.background.running,
    };
    await this.hooks.run("SubagentStop", facts);
  }

  /**
   * @param {import("./tools.mjs").Stage} stage
   * @param {string} text
   */
  reply(stage, text) {
    this.conversation.assistant([{ type: "text", text }]);
    stage.say(text);
  }

  /**
   * Works on one prompt until it is done.
   *
   * @param {string | null} prompt null if the agent continues by itself
   * @param {import("./tools.mjs").Stage} stage
   * @param {AbortSignal} signal
   * @param {{ orders?: string[], reply?: string }} [given] replaces the orders in the prompt
   */
  async takeTurn(prompt, stage, signal, given = {}) {
    const { conversation, hooks, steering } = this;
    const began = Date.now();
    steering.log("turn", { prompt });
    if (prompt === null) {
      conversation.append({
        type: "user",
        isMeta: true,
        message: { role: "user", content: "Background work has ended." },
      });
    } else {
      const verdict = await hooks.run("UserPromptSubmit", { prompt });
      if (verdict.blocked) {
        stage.say(`A hook refused the prompt: ${verdict.reason}`);
        steering.log("turn-end", { refused: true });
        return;
      }
      conversation.user(prompt);
    }
    const turn = { agent: this, stage, signal };
    const orders = ordersOf(given.orders?.join("\n") ?? prompt ?? "");
    try {
      for (const order of orders) await carryOut(turn, order);
      const settings = steering.settings();
      if (orders.length === 0 && given.reply === undefined) await pause(settings.replyDelayMs, signal);
      if (given.reply !== undefined) this.reply(stage, given.reply);
      else if (!orders.some((order) => order.verb === "reply")) this.reply(stage, settings.reply);
    } catch (error) {
      if (!(error instanceof Interrupted)) throw error;
      conversation.user([{ type: "text", text: "[Request interrupted by user]" }]);
      stage.print(["  ⎿  Interrupted · What should Claude do instead?"]);
      steering.log("turn-end", { interrupted: true });
      return;
    }
    await hooks.run("Stop", { stop_hook_active: false, background_tasks: this.background.running });
    conversation.append({ type: "system", subtype: "turn_duration", durationMs: Date.now() - began });
    steering.log("turn-end", { interrupted: false });
  }
}

/**
 * @param {import("./steering.mjs").Steering} steering
 * @param {import("./command-line.mjs").CommandLine} line
 */
function openConversation(steering, line) {
  const { version, model } = steering.settings();
  const facts = {
    folder: process.cwd(),
    version,
    model: flagValue(line, "--model") ?? model,
    kept: steering.program === "claude" && !line.given.has("--no-session-persistence"),
  };
  const id = flagValue(line, "--session-id");
  const resumed = flagValue(line, "--resume");
  if (id !== undefined && (resumed !== undefined || line.given.has("--continue"))) {
    throw new UsageError("error: --session-id cannot be used with --resume or --continue");
  }
  if (resumed !== undefined) {
    const file = findConversation(facts.folder, resumed);
    if (!file) throw new StartRefused(`No conversation found with session ID: ${resumed}`);
    return goOn(steering, facts, file);
  }
  if (line.given.has("--continue")) {
    const file = newestConversation(facts.folder);
    if (!file) throw new StartRefused("No conversation found to continue");
    return goOn(steering, facts, file);
  }
  if (id === undefined) return new Conversation(facts);
  if (!/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i.test(id)) {
    throw new StartRefused("Error: Invalid session ID. Must be a valid UUID.");
  }
  if (findConversation(facts.folder, id))
    throw new StartRefused(`Error: Session ID ${id} is already in use.`);
  return new Conversation({ ...facts, id });
}

/**
 * @param {import("./steering.mjs").Steering} steering
 * @param {{ folder: string, version: string, model: string, kept: boolean }} facts
 * @param {string} file of the earlier conversation
 */
function goOn(steering, facts, file) {
  if (!steering.settings().newIdAtResume) return new Conversation({ ...facts, file });
  const conversation = new Conversation(facts);
  conversation.adopt(file);
  return conversation;
}
