import { randomUUID } from "node:crypto";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  statSync,
} from "node:fs";
import { homedir } from "node:os";
import { basename, join } from "node:path";

/** Returns the agent's own folder, with its settings and conversations. */
export function configFolder() {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), ".claude");
}

/** @param {string} folder */
function conversationFolder(folder) {
  return join(configFolder(), "projects", realpathSync(folder).replace(/[^A-Za-z0-9]/g, "-"));
}

/**
 * Returns the file of a conversation. Null if there is none. Like the real agent, only searches the folder where the
 * agent was started.
 *
 * @param {string} folder
 * @param {string} id
 */
export function findConversation(folder, id) {
  const file = join(conversationFolder(folder), `${id}.jsonl`);
  return existsSync(file) ? file : null;
}

/** @param {string} folder */
export function newestConversation(folder) {
  const own = conversationFolder(folder);
  if (!existsSync(own)) return null;
  const files = readdirSync(own)
    .filter((name) => name.endsWith(".jsonl"))
    .map((name) => join(own, name));
  return files.sort((a, b) => statSync(b).mtimeMs - statSync(a).mtimeMs)[0] ?? null;
}

/** A conversation and the file where the agent stores it. Each line of the file is a JSON object. */
export class Conversation {
  /** @type {string | null} */
  #last = null;

  /**
   * @param {object} facts
   * @param {string} facts.folder
   * @param {string} facts.version
   * @param {string} facts.model
   * @param {string} [facts.id]
   * @param {string} [facts.file] of an earlier conversation to continue
   * @param {boolean} [facts.kept] false if nothing should be written
   */
  constructor({ folder, version, model, id, file, kept = true }) {
    this.id = file ? basename(file, ".jsonl") : (id ?? randomUUID());
    this.file = file ?? join(conversationFolder(folder), `${this.id}.jsonl`);
    this.folder = folder;
    this.version = version;
    this.model = model;
    this.kept = kept;
    /** How many tokens the next answers report as read from the cache. */
    this.cachedTokens = 1200;
  }

  /**
   * Copies another conversation into this one, like versions of the agent that continue with a new id.
   *
   * @param {string} file
   */
  adopt(file) {
    if (!this.kept) return;
    const lines = readFileSync(file, "utf8").split("\n").filter(Boolean);
    const adopted = lines.map((line) => JSON.stringify({ ...JSON.parse(line), sessionId: this.id }));
    mkdirSync(join(this.file, ".."), { recursive: true });
    appendFileSync(this.file, adopted.map((line) => `${line}\n`).join(""), { mode: 0o600 });
  }

  /** @param {Record<string, unknown>} entry */
  append(entry) {
    const uuid = randomUUID();
    const line = {
      parentUuid: this.#last,
      isSidechain: false,
      userType: "external",
      cwd: this.folder,
      sessionId: this.id,
      version: this.version,
      ...entry,
      uuid,
      timestamp: new Date().toISOString(),
    };
    this.#last = uuid;
    if (!this.kept) return;
    mkdirSync(join(this.file, ".."), { recursive: true });
    appendFileSync(this.file, `${JSON.stringify(line)}\n`, { mode: 0o600 });
  }

  /**
   * @param {string | object[]} content
   * @param {object} [toolUseResult] what a tool returned in addition to its text
   */
  user(content, toolUseResult) {
    this.append({ type: "user", message: { role: "user", content }, toolUseResult });
  }

  /**
   * Adds a typed command that the agent carried out itself.
   *
   * @param {string} name
   * @param {string} words
   */
  command(name, words) {
    this.user(`<command-name>/${name}</command-name>\n<command-args>${words}</command-args>`);
  }

  /** @param {object[]} content */
  assistant(content) {
    this.append({
      type: "assistant",
      message: {
        id: `msg_${randomUUID().replaceAll("-", "").slice(0, 24)}`,
        type: "message",
        role: "assistant",
        model: this.model,
        content,
        usage: this.usage(),
      },
    });
  }

  usage() {
    return {
      input_tokens: 12,
      cache_creation_input_tokens: 340,
      cache_read_input_tokens: this.cachedTokens,
      output_tokens: 56,
    };
  }

  /** Returns what was said so far, as a resumed agent shows it. */
  history() {
    if (!existsSync(this.file)) return [];
    /** @type {{ role: "user" | "assistant", text: string }[]} */
    const said = [];
    for (const line of readFileSync(this.file, "utf8").split("\n").filter(Boolean)) {
      const { type, message } = JSON.parse(line);
      if (type !== "user" && type !== "assistant") continue;
      const items =
        typeof message.content === "string" ? [{ type: "text", text: message.content }] : message.content;
      for (const item of items) {
        if (item.type === "text" && !item.text.startsWith("<command-"))
          said.push({ role: type, text: item.text });
      }
    }
    return said;
  }
}
