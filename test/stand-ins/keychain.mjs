// Stands in for both keychain tools, which share one file in the sandbox.
import { readFileSync } from "node:fs";
import { changeState } from "./state.mjs";

/** The exit code of `security` if an item doesn't exist. */
const NOT_FOUND = 44;

export function security(root, args) {
  if (args.length === 1 && args[0] === "-i") {
    for (const line of readFileSync(0, "utf8").split("\n").filter(Boolean)) {
      const reply = securityCommand(root, wordsOf(line));
      if (!reply || reply.exit) return reply;
    }
    return { exit: 0 };
  }
  return securityCommand(root, args);
}

function securityCommand(root, [command, ...words]) {
  const options = optionsOf(words);
  const key = JSON.stringify([options["-s"], options["-a"] ?? ""]);
  return changeState(root, "keychain", {}, (items) => {
    const known = Object.hasOwn(items, key);
    switch (command) {
      case "find-generic-password":
        return known
          ? { stdout: `${items[key]}\n` }
          : { exit: NOT_FOUND, stderr: "The item could not be found.\n" };
      case "add-generic-password":
        if (known && !words.includes("-U")) return { exit: 45, stderr: "The item already exists.\n" };
        items[key] = options["-w"];
        return { exit: 0 };
      case "delete-generic-password":
        delete items[key];
        return { exit: known ? 0 : NOT_FOUND };
      default:
        return undefined;
    }
  });
}

export function secretTool(root, [command, ...words]) {
  const key = JSON.stringify(words.filter((word) => !word.startsWith("--label")));
  const secret = command === "store" ? readFileSync(0, "utf8") : "";
  return changeState(root, "keychain", {}, (items) => {
    const known = Object.hasOwn(items, key);
    // A keyring that the user has to unlock first lists its items, but doesn't return their secrets.
    const isLocked = Object.hasOwn(items, "locked");
    if (isLocked && command === "lookup") return { exit: 1 };
    if (isLocked && command === "store")
      return { exit: 1, stderr: "Cannot create an item in a locked collection\n" };
    switch (command) {
      case "search":
        return { stdout: known ? `[/1]\nlabel = ${words[1]}\n` : "" };
      case "lookup":
        return known ? { stdout: items[key] } : { exit: 1 };
      case "store":
        items[key] = secret;
        return { exit: 0 };
      case "clear":
        delete items[key];
        return { exit: known ? 0 : 1 };
      default:
        return undefined;
    }
  });
}

function optionsOf(words) {
  const options = {};
  for (let at = 0; at < words.length; at += 1) {
    const word = words[at];
    const next = words[at + 1];
    // Without a value, `-w` asks for only the secret.
    if (word !== "-U" && next !== undefined && !(word === "-w" && next.startsWith("-"))) {
      options[word] = next;
      at += 1;
    }
  }
  return options;
}

/** Splits a line of the interactive mode into words. In double quotes, a backslash keeps the next character. */
function wordsOf(line) {
  return [...line.matchAll(/"((?:\\.|[^"\\])*)"|(\S+)/g)].map(([, quoted, plain]) =>
    quoted === undefined ? plain : quoted.replace(/\\(.)/g, "$1"),
  );
}
