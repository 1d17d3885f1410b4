import { existsSync, mkdirSync, readFileSync, realpathSync, writeFileSync } from "node:fs";
import { constants, homedir } from "node:os";
import { join } from "node:path";
import { StringDecoder } from "node:string_decoder";
import { setTimeout as sleep } from "node:timers/promises";
import { Agent, StartRefused } from "./agent.mjs";
import { configFolder } from "./conversation.mjs";
import { InputBox } from "./input-box.mjs";
import { KeyReader } from "./keys.mjs";
import { Menu } from "./menu.mjs";
import { bright, dim, Screen } from "./screen.mjs";
import { isSignedIn } from "./subcommands.mjs";

const SPINNER = ["·", "✢", "✳", "✶", "✻", "✽"];
const REDRAW_MS = 120;
const ESCAPE_WAIT_MS = 50;
const SECOND_PRESS_MS = 1_000;
const COMPACT_MS = 400;
/**
 * Commands that the agent carries out itself, with what it prints then. If that is empty, it prints "(no content)".
 * @type {Record<string, string>}
 */
const COMMANDS = {
  rename: "Session renamed to: ",
  color: "Session color set to: ",
  compact: "Compacted",
  clear: "",
  model: "Set model to ",
  effort: "Set effort to ",
  context: "Context Usage",
  cost: "Total cost: $0.00",
  review: "No changes to review",
};
/** How long an agent may run without a terminal, if a test lets it ignore the loss. */
const ORPHAN_LIFE_MS = 300_000;

/** The agent in a terminal, as the user sees it. */
export class TerminalAgent {
  #screen = new Screen(process.stdout);
  #keys = new KeyReader();
  #decoder = new StringDecoder("utf8");
  #box = new InputBox();
  /**
   * Prompts that wait until the agent has finished its turn. Null makes the agent continue by itself.
   *
   * @type {(string | null)[]}
   */
  #queue = [];
  #boxShows = false;
  #lastCtrlC = 0;
  #lastEscape = 0;
  /** @type {{ stop: AbortController, began: number, verb: string } | null} */
  #working = null;
  /** @type {{ menu: Menu, answer: (choice: import("./menu.mjs").Choice | null) => void } | null} */
  #asking = null;
  /** If set, the next text from the box is the answer to a question. @type {((text: string) => void) | null} */
  #typedAnswer = null;
  /** @type {NodeJS.Timeout | undefined} */
  #escapeTimer;

  /**
   * @param {import("./steering.mjs").Steering} steering
   * @param {import("./command-line.mjs").CommandLine} line
   */
  constructor(steering, line) {
    this.steering = steering;
    this.line = line;
    this.agent = new Agent(steering, line);
    this.agent.onWake = () => this.#send(null);
  }

  /** @returns {Promise<never>} the agent ends its own process */
  async run() {
    if (!process.stdin.isTTY)
      throw new StartRefused("Error: Raw mode is not supported on the current process.stdin");
    if (this.steering.program !== "claude" && !isSignedIn(this.steering)) {
      throw new StartRefused("Not logged in. Run: cursor-agent login");
    }
    const { refuseStart } = this.steering.settings();
    if (refuseStart) throw new StartRefused(refuseStart);
    process.stdin.setRawMode(true);
    process.stdin.on("data", (bytes) => this.#receive(bytes));
    process.stdin.on("end", () => this.#loseTerminal());
    process.stdin.on("error", () => this.#loseTerminal());
    process.on("SIGHUP", () => this.#loseTerminal());
    process.on("SIGTERM", () => {
      this.steering.log("signal", { name: "SIGTERM" });
      if (!this.steering.settings().ignoreTerminate) this.#leave(128 + constants.signals.SIGTERM);
    });
    process.on("SIGCONT", () => this.#comeBack());
    process.stdout.on("resize", () => {
      this.steering.log("resize", { columns: process.stdout.columns, rows: process.stdout.rows });
      if (this.#boxShows || this.#asking) this.#screen.redraw(this.#frame());
    });
    const settings = this.steering.settings();
    const resumes = this.line.given.has("--resume") || this.line.given.has("--continue");
    await sleep((resumes ? settings.resumeDelayMs : undefined) ?? settings.startDelayMs);
    this.#screen.open();
    await this.#askAtStart();
    this.#boxShows = true;
    this.#draw([
      bright(` ✻ Welcome to ${this.#name()} v${settings.version}`),
      dim(`   ${this.agent.projectFolder}`),
      "",
      ...this.#history(),
    ]);
    this.steering.log("ready", { sessionId: this.agent.conversation.id });
    setInterval(() => {
      if (this.#working && !this.#asking) this.#draw();
    }, REDRAW_MS);
    if (this.line.words.length > 0) this.#send(this.line.words.join(" "));
    return new Promise(() => {});
  }

  #name() {
    return this.steering.program === "claude" ? "Claude Code" : "Cursor Agent";
  }

  #history() {
    return this.agent.conversation
      .history()
      .flatMap(({ role, text }) => (role === "user" ? sent(text) : said(text)));
  }

  /** Asks the questions that may come before the input box. */
  async #askAtStart() {
    const { showTrustDialog, showBypassDialog, trustRefusal = "No, exit" } = this.steering.settings();
    if (!isSignedIn(this.steering)) {
      const options = [{ label: "Claude account with subscription" }, { label: "Anthropic Console account" }];
      await this.#mustAgree(new Menu({ question: "Select login method:", options }), [0, 1]);
      mkdirSync(configFolder(), { recursive: true });
      const credential = { claudeAiOauth: { accessToken: "stand-in-access-token", subscriptionType: "max" } };
      writeFileSync(join(configFolder(), ".credentials.json"), JSON.stringify(credential), { mode: 0o600 });
    }
    if (
      showTrustDialog === true ||
      (showTrustDialog === "unless-accepted" && !isTrusted(this.agent.projectFolder))
    ) {
      const above = [" Accessing workspace:", "", ` ${this.agent.projectFolder}`, ""];
      const options = [{ label: "Yes, I trust this folder" }, { label: trustRefusal }];
      const footer = "Enter to confirm · Esc to cancel";
      const question = "Is this a project you created or one you trust?";
      await this.#mustAgree(
        new Menu({ above, question, options, footer }),
        trustRefusal === "No, exit" ? [0] : [0, 1],
      );
    }
    if (showBypassDialog) {
      const above = [" WARNING: Claude Code running in Bypass Permissions mode", ""];
      const question = "By proceeding, you accept all responsibility for actions taken in this mode.";
      const options = [{ label: "No, exit" }, { label: "Yes, I accept" }];
      await this.#mustAgree(
        new Menu({ above, question, options, footer: "Enter to confirm · Esc to cancel" }),
        [1],
      );
    }
  }

  /**
   * @param {Menu} menu
   * @param {number[]} agreeing
   */
  async #mustAgree(menu, agreeing) {
    this.steering.log("question", {
      question: menu.question,
      options: menu.options.map((option) => option.label),
    });
    const choice = await this.#ask(menu);
    this.steering.log("answer", { question: menu.question, ...(choice ?? { index: null, label: null }) });
    if (!choice || !agreeing.includes(choice.index)) this.#leave(1);
  }

  /**
   * @param {Menu} menu
   * @returns {Promise<import("./menu.mjs").Choice | null>}
   */
  #ask(menu) {
    return new Promise((resolve) => {
      this.#asking = { menu, answer: resolve };
      this.#draw();
    });
  }

  /** @param {Buffer} bytes */
  #receive(bytes) {
    const lost = !this.#boxShows && !this.#asking;
    this.steering.log("bytes", { data: bytes.toString("base64"), ...(lost ? { lost } : {}) });
    if (lost) return;
    clearTimeout(this.#escapeTimer);
    this.#take(this.#keys.feed(this.#decoder.write(bytes)));
    if (this.#keys.waits)
      this.#escapeTimer = setTimeout(() => this.#take(this.#keys.release()), ESCAPE_WAIT_MS);
  }

  /** @param {import("./keys.mjs").Input[]} inputs */
  #take(inputs) {
    for (const input of inputs) {
      if (input.text === "ctrl-z" && input.type === "key") this.#suspend();
      else if (this.#asking) this.#answer(this.#asking, input);
      // The user has answered a question at the start, but the input box isn't there yet.
      else if (!this.#boxShows) continue;
      else if (input.type === "text") this.#box.insert(input.text);
      else if (input.type === "paste") this.#box.paste(input.text, this.steering.settings());
      else this.#press(input.text);
    }
    if (inputs.length > 0) this.#draw();
  }

  /**
   * @param {{ menu: Menu, answer: (choice: import("./menu.mjs").Choice | null) => void }} asking
   * @param {import("./keys.mjs").Input} input
   */
  #answer({ menu, answer }, input) {
    const choice = menu.take(input);
    if (choice === null) return;
    this.#asking = null;
    if (choice === "cancelled") answer(null);
    else if (!menu.wantsText(choice)) answer(choice);
    else this.#typedAnswer = (text) => answer({ index: choice.index, label: text });
  }

  /** @param {string} key */
  #press(key) {
    if (key === "enter") this.#submit();
    else if (key === "escape") this.#escape();
    else if (key === "ctrl-c" || key === "ctrl-d") this.#ctrlC();
    else this.#box.press(key);
  }

  #submit() {
    if (this.#box.text.endsWith("\\") && this.#box.cursor === this.#box.text.length) {
      this.#box.press("backspace");
      this.#box.press("newline");
      return;
    }
    const { isShell } = this.#box;
    const text = this.#box.take();
    if (!text) return;
    if (isShell) {
      this.steering.log("shell", { command: text });
      this.#draw([`! ${text}`, "  ⎿  (No content)", ""]);
      return;
    }
    if (this.#typedAnswer) {
      this.#typedAnswer(text);
      this.#typedAnswer = null;
      return;
    }
    const isTakenIn =
      this.#working !== null && !text.startsWith("/") && !!this.steering.settings().takesTextsIn;
    this.steering.log("prompt", { text, queued: this.#working !== null && !isTakenIn });
    if (isTakenIn) this.#draw(sent(text));
    else this.#send(text);
  }

  #escape() {
    const again = Date.now() - this.#lastEscape < SECOND_PRESS_MS;
    this.#lastEscape = Date.now();
    if (this.#working) this.#working.stop.abort();
    else if (again) this.#box.clear();
  }

  #ctrlC() {
    if (this.steering.settings().ignoreCtrlC) return;
    if (Date.now() - this.#lastCtrlC < SECOND_PRESS_MS) this.#leave(0);
    this.#lastCtrlC = Date.now();
    this.#working?.stop.abort();
    this.#box.clear();
    setTimeout(() => this.#draw(), SECOND_PRESS_MS);
  }

  /** @param {string | null} prompt */
  #send(prompt) {
    this.#queue.push(prompt);
    if (!this.#working) void this.#work();
  }

  /** Works on the queued prompts, one after another. */
  async #work() {
    while (this.#queue.length > 0) {
      const prompt = this.#queue.shift() ?? null;
      const stop = new AbortController();
      this.#working = { stop, began: Date.now(), verb: "Pondering" };
      this.#draw(prompt === null ? [] : sent(prompt));
      if (prompt === null || !(await this.#command(prompt)))
        await this.agent.takeTurn(prompt, this.#stage(), stop.signal);
      this.#typedAnswer = null;
    }
    this.#working = null;
    this.#draw();
  }

  /**
   * Carries out a command of the agent itself, without a turn.
   *
   * @param {string} prompt
   * @returns {Promise<boolean>} false if this is an ordinary prompt
   */
  async #command(prompt) {
    const [, name = "", words = ""] = /^\/(\w+)(?: (.*))?$/.exec(prompt) ?? [];
    if (name === "exit" || name === "quit") this.#leave(0);
    if (!Object.hasOwn(COMMANDS, name)) return false;
    if (name === "clear") this.agent.clear();
    this.agent.conversation.command(name, words);
    if (name === "compact") {
      if (this.#working) this.#working.verb = "Compacting";
      await sleep(COMPACT_MS);
      const { conversation } = this.agent;
      conversation.cachedTokens = 20_000;
      conversation.append({
        type: "user",
        isCompactSummary: true,
        message: { role: "user", content: "Summary." },
      });
    }
    this.#draw([`  ⎿  ${COMMANDS[name] || "(no content)"}${words}`]);
    this.steering.log("command-typed", { name, words, sessionId: this.agent.conversation.id });
    return true;
  }

  /** @returns {import("./tools.mjs").Stage} */
  #stage() {
    return {
      say: (text) => this.#draw(said(text)),
      showTool: (title, output) => {
        const lines = output.length > 0 ? output : ["(No content)"];
        this.#draw([`● ${title}`, ...lines.map((line, at) => `  ${at === 0 ? "⎿" : " "}  ${line}`), ""]);
      },
      print: (lines) => this.#draw(lines),
      write: (bytes) => this.#screen.write(bytes),
      ask: (menu) => this.#ask(menu),
      leave: async (code) => this.#leave(code),
    };
  }

  /** @param {string[]} [printed] */
  #draw(printed) {
    this.#screen.draw(this.#frame(), printed);
  }

  #frame() {
    const { width, height } = this.#screen;
    if (this.#asking) return this.#asking.menu.lines(width);
    if (!this.#boxShows) return [""];
    const rule = "─".repeat(width);
    const { suggestion, arrow = this.steering.program === "claude" ? "❯" : "→" } = this.steering.settings();
    const leaving = Date.now() - this.#lastCtrlC < SECOND_PRESS_MS;
    const skips = this.agent.hooks.skipsPermissions;
    const footer = leaving
      ? "Press Ctrl-C again to exit"
      : skips
        ? "⏵⏵ bypass permissions on"
        : "? for shortcuts";
    return [
      "",
      ...this.#status(width),
      ...this.#queue.flatMap((prompt) =>
        prompt === null ? [] : [dim(`  > ${(prompt.split("\n")[0] ?? "").slice(0, width - 5)}`)],
      ),
      dim(rule),
      ...this.#box.rows(width, Math.max(1, height - 8), arrow, this.#working ? undefined : suggestion),
      dim(rule),
      dim(`  ${footer}`),
    ];
  }

  /** @param {number} width */
  #status(width) {
    if (!this.#working || this.#typedAnswer) return [];
    const elapsed = Date.now() - this.#working.began;
    const seconds = Math.floor(elapsed / 1000);
    const time = seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
    const spinner = SPINNER[Math.floor(elapsed / REDRAW_MS) % SPINNER.length];
    const facts = ` (${time} · ↓ ${seconds * 40} tokens · esc to interrupt)`;
    const head = `${spinner} ${this.#working.verb}…`;
    return [`${bright(head)}${dim(facts.slice(0, Math.max(0, width - head.length)))}`, ""];
  }

  /** Suspends the agent, like any program on Ctrl-Z. The process that started it has to continue it. */
  #suspend() {
    this.steering.log("suspend");
    this.#screen.close();
    process.stdin.setRawMode(false);
    process.stdout.write(`${this.#name()} has been suspended. Run \`fg\` to bring it back.\n`);
    // SIGTSTP has no effect if the parent process is outside of this terminal, as it is when tmux starts the agent.
    process.kill(process.pid, "SIGSTOP");
  }

  #comeBack() {
    this.steering.log("continue");
    // Node assumes that the terminal is still in raw mode, but a shell may have changed that.
    process.stdin.setRawMode(false);
    process.stdin.setRawMode(true);
    this.#screen.open();
    this.#screen.redraw(this.#frame());
  }

  #loseTerminal() {
    this.steering.log("signal", { name: "SIGHUP" });
    const { folder } = this.steering;
    if (!this.agent.ignoresHangUp && !this.steering.settings().ignoreHangUp)
      this.#leave(128 + constants.signals.SIGHUP);
    setTimeout(() => process.exit(1), ORPHAN_LIFE_MS);
    setInterval(() => {
      // The test that needed this agent has ended.
      if (!folder || !existsSync(folder)) process.exit(1);
    }, SECOND_PRESS_MS);
  }

  /**
   * @param {number} code
   * @returns {never}
   */
  #leave(code) {
    this.steering.log("exit", { code });
    this.#screen.close();
    try {
      process.stdin.setRawMode(false);
    } catch {
      // The terminal is gone.
    }
    process.exit(code);
  }
}

/** @param {string} prompt */
function sent(prompt) {
  return [...prompt.split("\n").map((line, at) => dim(`${at === 0 ? ">" : " "} ${line}`)), ""];
}

/** @param {string} text */
function said(text) {
  return [...text.split("\n").map((line, at) => `${at === 0 ? "●" : " "} ${line}`), ""];
}

/** @param {string} folder */
function isTrusted(folder) {
  const file = join(homedir(), ".claude.json");
  if (!existsSync(file)) return false;
  return (
    JSON.parse(readFileSync(file, "utf8")).projects?.[realpathSync(folder)]?.hasTrustDialogAccepted === true
  );
}
