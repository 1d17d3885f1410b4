/*
 * Runs prompt delivery against a `claude` program in a real terminal, instead of mocking the
 * terminal. Each test opens its own sandbox, types through the delivery functions or directly as a
 * person would, and then compares the agent's log and the raw bytes it received. The first group
 * covers single prompts and what can get in their way, such as dialogs, unsent text or a replaced
 * agent. The second covers the order of several prompts and the record of those still owed.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { describe, expect, it, onTestFinished, vi } from "vitest";
import {
  type AgentSettings,
  agentEvent,
  agentLog,
  bytesReceived,
  openSandbox,
  releaseAgent,
  steerAgent,
} from "../../../test/bench/index.js";
import { SessionManager } from "../../store/sessions/session-manager.js";
import { TerminalManager } from "../terminal/terminal-manager.js";
import { runTmux, tmuxSocket } from "../terminal/tmux.js";
import {
  assertNothingUnsent,
  deliverPendingPrompt,
  deliverPrompt,
  typePromptsInOrder,
  writeToLiveTerminal,
} from "./prompt-delivery.js";

/**
 * One id serves as terminal id, session id and key of the tmux socket, so all three refer to the
 * same agent.
 */
const CARD = "a1b2c";

/**
 * The settings must be written before the spawn, so that the agent finds them when it starts. A
 * finished spawn doesn't mean that the agent accepts input: tests that type by themselves first
 * wait for `ready`, while `deliver` has to cope with an agent that is still starting.
 */
async function startAgent({ useTmux = true, ...settings }: AgentSettings & { useTmux?: boolean } = {}) {
  const sandbox = openSandbox({ apply: true });
  steerAgent(sandbox.agentDir, settings);
  const terminals = new TerminalManager();
  onTestFinished(() => terminals.killAll());
  await terminals.spawn(CARD, "claude", [], { cwd: sandbox.home, useTmux });
  // Reads the log again on every call, so an assertion sees the state at that moment and not at
  // the start.
  const events = (event: string) => agentLog(sandbox.agentDir).filter((entry) => entry.event === event);
  return {
    sandbox,
    terminals,
    events,
    deliver: (prompt: string) => deliverPrompt(terminals, CARD, prompt),
    received: () => bytesReceived(sandbox.agentDir).toString("utf8"),
    prompts: () => events("prompt").map((entry) => entry.text),
    until: (event: string, fits?: Parameters<typeof agentEvent>[2]) =>
      agentEvent(sandbox.agentDir, event, fits),
  };
}

/**
 * More than 80,000 characters, with some that take several bytes in UTF-8, so text that is lost or
 * cut within a character shows up in the comparison.
 */
const long = Array.from(
  { length: 2_000 },
  (_, at) => `Line ${at} of a prompt that nobody reads. 日本語 ✅`,
).join("\n");

describe("a prompt", () => {
  it.each([
    ["of several lines", "Fix the login.\n\n1. Read it\n2. Change it"],
    ["with control characters", "Fix\r\nit\u001b[201~\r\u0003 now\u009b1m", "Fix\nit[201~\n now1m"],
    ["that is too long for the box", long],
    ["whose last word is wrapped", `See https://example.test/${"a".repeat(300)}`],
    ["that begins with a path", "/etc/hosts\nis wrong"],
  ])("%s is sent as one paste and one Enter", async (_, prompt, expected = prompt) => {
    const agent = await startAgent();
    expect(await agent.deliver(prompt)).toBe(true);
    expect(agent.prompts()).toEqual([expected]);
    // Compares everything the agent has received since its start, so a second paste, a repeated
    // Enter or a stray key would fail here too.
    expect(agent.received()).toBe(`\u001b[200~${expected}\u001b[201~\r`);
  });

  it("with a slash is typed as a command, even without tmux", async () => {
    const agent = await startAgent({ useTmux: false });
    expect(await agent.deliver("/rename The\tlogin")).toBe(true);
    // The tab in the prompt arrives as a space.
    expect(await agent.until("command-typed")).toMatchObject({ name: "rename", words: "The login" });
  });

  it("arrives even if the agent starts slowly or a person has scrolled back", async () => {
    const agent = await startAgent({ startDelayMs: 1_500 });
    expect(await agent.deliver("One")).toBe(true);
    // In copy mode, tmux takes keys for itself, so the second prompt only arrives if the delivery
    // leaves that mode first.
    await runTmux(tmuxSocket(CARD), ["copy-mode", "-t", "main"]);
    expect(await agent.deliver("Two")).toBe(true);
    expect(agent.prompts()).toEqual(["One", "Two"]);
    expect(agent.events("bytes").filter((entry) => entry.lost)).toEqual([]);
  });

  it("waits until a question at the start is answered", async () => {
    const log = vi.spyOn(console, "error").mockReturnValue();
    const agent = await startAgent({ showTrustDialog: true, showBypassDialog: true });
    // Starts with a digit on purpose: if it leaked into a dialog, the "1" would pick an option.
    const delivered = agent.deliver("1. Read\n2. Write");
    await vi.waitUntil(() => log.mock.calls.length > 0);
    // Leaves time for a repeated message or a premature keystroke, both of which the next
    // assertions rule out.
    await sleep(600);
    expect(log.mock.calls).toEqual([
      [`[session] ${CARD} is waiting at Claude Code's folder trust check; answer it in the card's terminal`],
    ]);
    expect(agent.received()).toBe("");
    agent.terminals.write(CARD, "1");
    await vi.waitUntil(() => agent.terminals.screenText(CARD).includes("Yes, I accept"));
    agent.terminals.write(CARD, "2");
    expect(await delivered).toBe(true);
    expect(agent.prompts()).toEqual(["1. Read\n2. Write"]);
  });

  it("never answers a question of a working agent", async () => {
    const agent = await startAgent();
    await agent.deliver("ask: Which one? | Red | Blue\nreply: Thanks");
    await vi.waitUntil(() => agent.terminals.needsInput(CARD));
    // True only means that an agent is running. The text itself has to wait, because its "1" would
    // otherwise answer the open question.
    expect(writeToLiveTerminal(agent.terminals, CARD, "1. Stop\n2. Go on")).toBe(true);
    await sleep(1_000);
    expect(agent.events("answer")).toEqual([]);
    // The person's "2" picks the second option, Blue. Only then may the waiting prompt arrive.
    agent.terminals.write(CARD, "2");
    await agent.until("prompt", ({ text }) => text === "1. Stop\n2. Go on");
    expect(agent.events("answer")).toMatchObject([{ label: "Blue" }]);
  });

  it("reaches an agent that works without a pause", async () => {
    const agent = await startAgent();
    // Keeps the agent's turn open until `releaseAgent` is called with "go", so the next prompt is
    // entered during a turn and logged as queued.
    await agent.deliver("until: go");
    const start = Date.now();
    expect(await agent.deliver("And then\nthis")).toBe(true);
    expect(Date.now() - start).toBeLessThan(8_000);
    expect(agent.events("prompt")).toMatchObject([
      { queued: false },
      { text: "And then\nthis", queued: true },
    ]);
    releaseAgent(agent.sandbox.agentDir, "go");
  });

  it("that was typed before a crash only gets the missing Enter", async () => {
    const agent = await startAgent({ pasteLines: 3 });
    // The first text appears in the box as it is. The second has four lines, more than
    // `pasteLines` allows, and appears as a `[Pasted` placeholder, so the delivery must recognise
    // its own text in both forms. Typing it again would change the logged prompts.
    for (const text of ["One line", "a\nb\nc\nd"]) {
      await agent.until("ready");
      agent.terminals.write(CARD, `\u001b[200~${text}\u001b[201~`);
      await vi.waitUntil(() => /❯ (One|\[Pasted)/.test(agent.terminals.screenText(CARD)));
      expect(await agent.deliver(text)).toBe(true);
    }
    expect(agent.prompts()).toEqual(["One line", "a\nb\nc\nd"]);
  });

  it.each([
    ["words", "run the tests"],
    ["a command", "/compact"],
    ["an exclamation", "!rm -rf public"],
    ["a picture", "![The header](header.png)\nMake it blue"],
  ])("of %s reaches the agent unchanged, despite a suggestion, and never the shell", async (_, prompt) => {
    const agent = await startAgent({ suggestion: 'Try "fix the lint errors"' });
    await agent.until("ready");
    // Type something and delete it again, so that nothing is unsent.
    agent.terminals.type(CARD, "x");
    agent.terminals.type(CARD, "\u007f");
    await sleep(300);
    expect(await agent.deliver(prompt)).toBe(true);
    expect(agent.prompts()).toEqual([prompt]);
    // A leading "!" that is typed as a key can switch the box to shell input, so the two rows that
    // start with it must not leave a shell entry.
    expect(agent.events("shell")).toEqual([]);
  });

  it.each([
    ["half a sentence", "Never touch the invoices, but "],
    ["a line for the shell", "!rm "],
  ])("waits while %s is in the box, and a user who presses a button gets an error", async (_, typed) => {
    const agent = await startAgent();
    await agent.until("ready");
    agent.terminals.type(CARD, typed);
    // The box shows a space after the "!", so "!rm " is looked up as "! rm".
    await vi.waitUntil(() => agent.terminals.screenText(CARD).includes(typed.replace("!", "! ").trim()));
    await expect(assertNothingUnsent(agent.terminals, CARD)).rejects.toThrow(
      "There is unsent text in the agent's input. Send or clear it first.",
    );
    const delivered = agent.deliver("run the tests");
    await sleep(1_000);
    // The agent has only the person's own keystrokes, so the waiting prompt has added nothing to
    // them.
    expect(agent.received()).toBe(typed);
    agent.terminals.type(CARD, "\r");
    expect(await delivered).toBe(true);
    // Looks at the last entry, because what the person has just sent may be logged before it.
    expect(agent.prompts().at(-1)).toBe("run the tests");
    await assertNothingUnsent(agent.terminals, CARD);
  });

  it("isn't sent while a person is typing after it", async () => {
    const agent = await startAgent();
    await agent.until("ready");
    const delivered = agent.deliver("run the tests");
    // Polls every 5 ms to type in the short time between the prompt's text and its Enter.
    await vi.waitUntil(() => agent.received().includes("tests"), { interval: 5 });
    agent.terminals.type(CARD, ", but not");
    await sleep(1_500);
    expect(agent.prompts()).toEqual([]);
    agent.terminals.type(CARD, " the slow ones\r");
    // The person's Enter sends the prompt together with their words, and this counts as delivered.
    expect(await delivered).toBe(true);
    expect(agent.prompts()).toEqual(["run the tests, but not the slow ones"]);
  });

  it("doesn't reach the next agent of the same card", async () => {
    // The long delay keeps the first agent from taking any input, so one delivery is in progress
    // and the other is queued behind it when the second spawn replaces the agent. Both must give
    // up instead of typing into the new one.
    const agent = await startAgent({ startDelayMs: 60_000 });
    const delivered = agent.deliver("For the first");
    const queued = agent.deliver("For the first, too");
    steerAgent(agent.sandbox.agentDir, { startDelayMs: 0 });
    await agent.terminals.spawn(CARD, "claude", [], { cwd: agent.sandbox.home, useTmux: true });
    expect(await Promise.all([delivered, queued])).toEqual([false, false]);
    await agent.deliver("For the second");
    expect(agent.prompts()).toEqual(["For the second"]);
    expect(writeToLiveTerminal(agent.terminals, "other", "x")).toBe(false);
  });
});

describe("several prompts", () => {
  it("never mix, no matter who types them", async () => {
    const agent = await startAgent();
    // The three calls start without waiting for each other. They share one queue per terminal, so
    // the whole list of the first call goes before the other two.
    const results = await Promise.all([
      typePromptsInOrder(agent.terminals, CARD, ["/compact", "First\nlist"]),
      agent.deliver("/rename Login"),
      agent.deliver("Second"),
    ]);
    expect(results).toEqual([true, true, true]);
    expect(agent.prompts()).toEqual(["/compact", "First\nlist", "/rename Login", "Second"]);
  });

  it("that an agent hasn't received are delivered once, and the rest stays recorded", async () => {
    const agent = await startAgent();
    const sessions = new SessionManager("site");
    mkdirSync(join(agent.sandbox.dataDir, "projects", "site"), { recursive: true });
    await sessions.create(CARD, agent.sandbox.home);
    // "exit: 0" makes the agent quit once it has received it, which leaves "Three" without a
    // recipient.
    for (const text of ["One", "exit: 0", "Three"]) await sessions.addPendingPrompt(CARD, text);
    const owed = () => deliverPendingPrompt(agent.terminals, sessions, CARD);
    // The first call stops at "Three" because the agent is gone. The second starts after it, finds
    // only "Three" on the record and fails as well.
    expect(await Promise.all([owed(), owed()])).toEqual([false, false]);
    expect(agent.prompts()).toEqual(["One", "exit: 0"]);
    expect((await sessions.get(CARD))?.pendingPrompt).toEqual(["Three"]);

    await agent.terminals.spawn(CARD, "claude", [], { cwd: agent.sandbox.home, useTmux: true });
    // The first call delivers "Three". The second then finds nothing owed, which counts as
    // success, so the text isn't typed twice.
    expect(await Promise.all([owed(), owed()])).toEqual([true, true]);
    expect(agent.prompts()).toEqual(["One", "exit: 0", "Three"]);
    expect((await sessions.get(CARD))?.pendingPrompt).toBeUndefined();
  });

  it("skip one that an earlier server has entered, and enter one that is still in the box", async () => {
    const agent = await startAgent();
    const sessions = new SessionManager("site");
    mkdirSync(join(agent.sandbox.dataDir, "projects", "site"), { recursive: true });
    await sessions.create(CARD, agent.sandbox.home);
    // Recreates the record of a server that stopped after noting the Enter but before removing the
    // text. The mark concerns the first owed text only.
    const owed = async (...prompts: string[]) => {
      for (const text of prompts) await sessions.addPendingPrompt(CARD, text);
      await sessions.markPromptEntered(CARD);
      expect(await deliverPendingPrompt(agent.terminals, sessions, CARD)).toBe(true);
    };
    // "One" is marked as entered and isn't in the box, so it's settled without typing. "Two" has
    // no mark and is typed normally.
    await owed("One", "Two");
    expect(agent.prompts()).toEqual(["Two"]);
    // Here the text is still in the box despite the mark, so the Enter had no effect and must be
    // pressed again.
    agent.terminals.write(CARD, "Three");
    await owed("Three");
    expect(agent.prompts()).toEqual(["Two", "Three"]);
  });
});
