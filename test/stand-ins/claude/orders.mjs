import { execFileSync } from "node:child_process";
import { appendFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { constants } from "node:os";
import { dirname, join, relative, resolve } from "node:path";
import { Menu } from "./menu.mjs";
import { callShell, callTool, Interrupted, pause, stopIfInterrupted } from "./tools.mjs";

/** @typedef {import("./tools.mjs").Turn} Turn */
/** @typedef {{ verb: string, words: string }} Order */

/** How many lines are printed at once if the order gives no rate. */
const BURST_LINES = 500;
const LOOK_AGAIN_MS = 25;

/** @type {Record<string, (turn: Turn, words: string) => Promise<void>>} */
const ORDERS = {
  async reply({ agent, stage }, words) {
    agent.reply(stage, unescaped(words));
  },
  async wait({ signal }, words) {
    await pause(whole(words), signal);
  },
  async until({ agent, signal }, words) {
    const mark = join(agent.steering.folder ?? agent.conversation.folder, words);
    while (!existsSync(mark)) await pause(LOOK_AGAIN_MS, signal);
  },
  async read(turn, words) {
    const path = resolve(turn.agent.conversation.folder, words);
    await callTool(turn, "Read", { file_path: path }, async () => readFileSync(path, "utf8"));
  },
  async write(turn, words) {
    const [path, text] = fileAndText(turn, words);
    await callTool(turn, "Write", { file_path: path, content: text }, async () => {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, text);
      turn.agent.changed.add(path);
      return `Wrote ${path}`;
    });
  },
  async append(turn, words) {
    const [path, text] = fileAndText(turn, words);
    await callTool(turn, "Edit", { file_path: path, old_string: "", new_string: text }, async () => {
      appendFileSync(path, text);
      turn.agent.changed.add(path);
      return `Edited ${path}`;
    });
  },
  async delete(turn, words) {
    const path = resolve(turn.agent.conversation.folder, words);
    await callTool(turn, "Bash", { command: `rm ${quoted(words)}` }, async () => {
      rmSync(path, { recursive: true });
      turn.agent.changed.add(path);
      return "";
    });
  },
  async run(turn, words) {
    await callShell(turn, words);
  },
  async commit(turn, words) {
    const { conversation, changed } = turn.agent;
    /** @type {Map<string, string[]>} */
    const repositories = new Map();
    for (const path of changed) {
      const root = repositoryOf(path) ?? conversation.folder;
      repositories.set(root, [...(repositories.get(root) ?? []), path]);
    }
    if (repositories.size === 0) repositories.set(conversation.folder, []);
    for (const [root, paths] of repositories) {
      const folder = relative(conversation.folder, root);
      const git = folder ? `git -C ${quoted(folder)}` : "git";
      const named = paths.map((path) => quoted(relative(root, path))).join(" ");
      const staging = named ? `${git} add -A -- ${named} && ` : "";
      await callShell(turn, `${staging}${git} commit -m ${quoted(unescaped(words))}`);
    }
    changed.clear();
  },
  async cd({ agent }, words) {
    agent.conversation.folder = resolve(agent.conversation.folder, words);
  },
  async ask(turn, words) {
    await askUser(turn, "AskUserQuestion", words, true);
  },
  async choose(turn, words) {
    await askUser(turn, "AskUserQuestion", words, false);
  },
  async permit(turn, words) {
    const menu = new Menu({
      above: [" Bash command", "", `   ${words}`, ""],
      question: "Do you want to proceed?",
      options: [
        { label: "Yes" },
        {
          label: `Yes, and don't ask again for ${words.split(" ")[0]} commands in ${turn.agent.projectFolder}`,
        },
        { label: "No, and tell Claude what to do differently (esc)" },
      ],
      footer: "Esc to cancel · Tab to amend",
      typed: false,
    });
    // The agent runs its first hook before it asks, because the hook may decide instead of the user.
    await callShell(turn, words, async () => {
      const choice = await answerTo(turn, menu, "Claude needs your permission to use Bash");
      if (!choice || choice.index === 2) throw new Interrupted();
    });
  },
  async print({ stage, signal }, words) {
    const [, count = "0", rate, text = "line"] =
      /^(\d+)(?: at (\d+))?(?: (.*))?$/.exec(words) ?? refuse(words);
    const began = Date.now();
    for (let done = 0; done < Number(count); ) {
      const due = rate ? Math.floor(((Date.now() - began) / 1000) * Number(rate)) + 1 : done + BURST_LINES;
      const next = Math.min(Number(count), due);
      if (next > done)
        stage.print(Array.from({ length: next - done }, (_, at) => `${text} ${done + at + 1}`));
      done = next;
      await pause(rate ? Math.min(50, 1000 / Number(rate)) : 0, signal);
    }
  },
  async osc52({ stage }, words) {
    stage.write(`\x1b]52;c;${Buffer.from(unescaped(words)).toString("base64")}\x07`);
  },
  async copy({ stage }, words) {
    const text = unescaped(words);
    if (process.env.TMUX) execFileSync("tmux", ["load-buffer", "-"], { input: text });
    else stage.write(`\x1b]52;c;${Buffer.from(text).toString("base64")}\x07`);
    stage.print([`copied ${text.length} chars to ${process.env.TMUX ? "tmux buffer" : "clipboard"}`]);
  },
  async raw({ stage }, words) {
    stage.write(unescaped(words));
  },
  async background({ agent }, words) {
    const [, type = "", ms = "0", description = ""] = /^(\S+) (\d+)(?: (.*))?$/.exec(words) ?? refuse(words);
    agent.background.begin(type, Number(ms), description);
  },
  async subagent(turn, words) {
    const [, ms = "0", description = ""] = /^(\d+)(?: (.*))?$/.exec(words) ?? refuse(words);
    const input = { description, prompt: description, subagent_type: "general-purpose" };
    await callTool(turn, "Task", input, async () => {
      await pause(Number(ms), turn.signal);
      await turn.agent.subagentStopped();
      return "The subagent is done.";
    });
  },
  async tokens({ agent }, words) {
    agent.conversation.cachedTokens = whole(words);
  },
  async hangups({ agent }, words) {
    agent.ignoresHangUp = words === "ignore";
  },
  async exit({ stage }, words) {
    if (/^SIG[A-Z]+$/.test(words) && words in constants.signals) {
      process.kill(process.pid, words);
      // Wait for the signal. SIGTERM and SIGHUP are handled like those from outside.
      await new Promise(() => {});
    }
    await stage.leave(whole(words || "0"));
  },
};

/**
 * Returns the orders in a prompt. Each order is a line with a known word, a colon and its arguments. All other lines
 * are plain text.
 *
 * @param {string} prompt
 * @returns {Order[]}
 */
export function ordersOf(prompt) {
  const orders = [];
  for (const line of prompt.split("\n")) {
    const [, verb = "", words = ""] = /^([a-z0-9]+):(?: (.*))?$/.exec(line.trimEnd()) ?? [];
    if (Object.hasOwn(ORDERS, verb)) orders.push({ verb, words: words.trim() });
  }
  return orders;
}

/**
 * @param {Turn} turn
 * @param {Order} order
 */
export async function carryOut(turn, { verb, words }) {
  stopIfInterrupted(turn.signal);
  turn.agent.steering.log("order", { verb, words });
  try {
    await ORDERS[verb]?.(turn, words);
  } catch (error) {
    if (error instanceof Interrupted) throw error;
    // Shows the failure on the screen too, so that the test notices it at once.
    turn.agent.steering.log("order-failed", { verb, words, message: String(error) });
    turn.stage.say(`Could not follow "${verb}: ${words}": ${error instanceof Error ? error.message : error}`);
  }
}

/**
 * @param {Turn} turn
 * @param {string} tool
 * @param {string} words the question and its answers, separated by " | ", each with an optional detail after " :: "
 * @param {boolean} numbered
 */
async function askUser(turn, tool, words, numbered) {
  const [question = "", ...answers] = words.split(" | ");
  if (answers.length < 2) refuse(words);
  const options = answers.map((answer) => {
    const [label = "", detail] = answer.split(" :: ");
    return { label, detail };
  });
  const footer = numbered ? undefined : "Enter to confirm · Esc to cancel";
  const menu = new Menu({ question, options, numbered, footer });
  /** @type {Record<string, string>} */
  const chosen = {};
  const ask = async () => {
    const choice = await answerTo(turn, menu, "Claude needs your attention");
    if (!choice) throw new Interrupted();
    chosen[question] = choice.label;
    return `The user chose: ${choice.label}`;
  };
  await callTool(turn, tool, { questions: [{ question, options }] }, ask, () => ({ answers: chosen }));
}

/**
 * @param {Turn} turn
 * @param {Menu} menu
 * @param {string} message
 */
async function answerTo({ agent, stage }, menu, message) {
  const options = menu.options.map((option) => option.label);
  agent.steering.log("question", { question: menu.question, options });
  const answer = stage.ask(menu);
  // The question must be on the screen before the hook reports it.
  await agent.hooks.run(
    "Notification",
    { message, notification_type: "permission_prompt" },
    "permission_prompt",
  );
  const choice = await answer;
  agent.steering.log("answer", { question: menu.question, ...(choice ?? { index: null, label: null }) });
  return choice;
}

/**
 * @param {Turn} turn
 * @param {string} words
 * @returns {[string, string]}
 */
function fileAndText(turn, words) {
  const [, path = "", text = ""] = /^(\S+)(?: (.*))?$/.exec(words) ?? refuse(words);
  return [resolve(turn.agent.conversation.folder, path), `${unescaped(text)}\n`];
}

/** @param {string} path */
function repositoryOf(path) {
  for (let folder = dirname(path); folder !== dirname(folder); folder = dirname(folder)) {
    if (existsSync(join(folder, ".git"))) return folder;
  }
  return null;
}

/** @param {string} words */
function whole(words) {
  return /^\d+$/.test(words) ? Number(words) : refuse(words);
}

/**
 * @param {string} words
 * @returns {never}
 */
function refuse(words) {
  throw new Error(`"${words}" does not fit this order`);
}

/**
 * Replaces escape sequences. An order is only one line, but may need line breaks and control characters.
 *
 * @param {string} text
 */
function unescaped(text) {
  return text.replace(/\\(n|t|r|e|\\|x[0-9a-f]{2})/gi, (_, code) => {
    if (code.length === 3) return String.fromCharCode(Number.parseInt(code.slice(1), 16));
    return { n: "\n", t: "\t", r: "\r", e: "\x1b" }[/** @type {string} */ (code).toLowerCase()] ?? "\\";
  });
}

/** @param {string} word */
function quoted(word) {
  return `'${word.replaceAll("'", "'\\''")}'`;
}
