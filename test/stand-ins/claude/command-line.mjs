/**
 * The flags that the program uses, and no others. Otherwise a wrong flag would pass all tests, and only fail for users.
 * "list" flags take every word up to the next flag, even a prompt, as those of the real agent do.
 *
 * @type {Record<string, Record<string, "switch" | "value" | "list">>}
 */
const FLAGS = {
  claude: {
    "--version": "switch",
    "--print": "switch",
    "--output-format": "value",
    "--json-schema": "value",
    "--no-session-persistence": "switch",
    "--disable-slash-commands": "switch",
    "--continue": "switch",
    "--resume": "value",
    "--session-id": "value",
    "--name": "value",
    "--model": "value",
    "--effort": "value",
    "--dangerously-skip-permissions": "switch",
    "--restricted": "switch",
    "--mcp-config": "list",
    "--strict-mcp-config": "switch",
    "--settings": "value",
    "--setting-sources": "value",
    "--add-dir": "list",
    "--tools": "list",
    "--allowedTools": "list",
    "--append-system-prompt": "value",
  },
  "cursor-agent": {
    "--version": "switch",
    "--print": "switch",
    "--output-format": "value",
    "--model": "value",
    "--trust": "switch",
  },
};

/** @type {Record<string, string>} */
const SHORT = { "-p": "--print", "-v": "--version", "-c": "--continue", "-r": "--resume", "-n": "--name" };

/** @type {Record<string, string[]>} */
const CHOICES = {
  "--output-format": ["text", "json", "stream-json"],
  "--effort": ["low", "medium", "high", "xhigh", "max"],
};

/** Thrown for a command line that the program should never use. */
export class UsageError extends Error {}

/**
 * @typedef {object} CommandLine
 * @property {Set<string>} given names of all flags, in their long form
 * @property {Map<string, string[]>} values
 * @property {string[]} words everything that isn't a flag
 */

/**
 * @param {string} program
 * @param {string[]} args
 * @returns {CommandLine}
 */
export function parseCommandLine(program, args) {
  const flags = FLAGS[program] ?? {};
  /** @type {CommandLine} */
  const line = { given: new Set(), values: new Map(), words: [] };
  for (let at = 0; at < args.length; at++) {
    const word = args[at] ?? "";
    if (word === "--") {
      line.words.push(...args.slice(at + 1));
      break;
    }
    if (!word.startsWith("-") || word === "-") {
      line.words.push(word);
      continue;
    }
    const equals = word.startsWith("--") ? word.indexOf("=") : -1;
    const written = equals > 0 ? word.slice(0, equals) : word;
    const name = SHORT[written] ?? written;
    const kind = Object.hasOwn(flags, name) ? flags[name] : undefined;
    if (!kind) throw new UsageError(`error: unknown option '${written}'`);
    line.given.add(name);
    if (kind === "switch") {
      if (equals > 0) throw new UsageError(`error: option '${written}' takes no value`);
      continue;
    }
    const values = line.values.get(name) ?? [];
    line.values.set(name, values);
    if (equals > 0) values.push(word.slice(equals + 1));
    else if (at + 1 >= args.length)
      throw new UsageError(`error: option '${written} <value>' argument missing`);
    else values.push(args[++at] ?? "");
    if (kind === "list") {
      while (at + 1 < args.length && !args[at + 1]?.startsWith("-")) values.push(args[++at] ?? "");
    }
    const choices = CHOICES[name];
    const last = values.at(-1) ?? "";
    if (choices && !choices.includes(last)) {
      throw new UsageError(
        `error: option '${written}' argument '${last}' is invalid. Allowed choices are ${choices.join(", ")}.`,
      );
    }
  }
  return line;
}

/**
 * @param {CommandLine} line
 * @param {string} name
 */
export function flagValue(line, name) {
  return line.values.get(name)?.at(-1);
}
