/*
 * Answers the one-shot commands of the command line: the sign-in status, and listing, showing,
 * adding and removing MCP servers. The first words choose a handler, whose result becomes the exit
 * code; null tells the caller that the words are no subcommand. Servers come from the test's
 * settings and from the user's file in the home folder, and only that file is changed. Words in a
 * wrong form throw a UsageError, while a server that is missing or already registered gives a
 * message on stderr and exit code 1.
 */
import { existsSync, readFileSync, renameSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { UsageError } from "./command-line.mjs";
import { configFolder } from "./conversation.mjs";

/** @typedef {import("./steering.mjs").Steering} Steering */
/** @typedef {{ command: string, args?: string[] }} Server */

/**
 * @param {Steering} steering
 * @param {string[]} args
 * @returns {Promise<number | null>} the exit code; null if this isn't a subcommand
 */
export async function runSubcommand(steering, args) {
  const [first, second, ...rest] = args;
  if (steering.program === "cursor-agent") {
    // Here "mcp" and "auth" aren't subcommands either, so they give null too.
    if (first !== "status") return null;
    refuseRest(args.slice(1));
    const signedIn = steering.settings().signedIn;
    process.stdout.write(signedIn ? "Logged in as person@example.test\n" : "Not logged in\n");
    return signedIn ? 0 : 1;
  }
  if (first === "auth" && second === "status") {
    // The output is JSON with or without the flag, so the flag is only dropped before the check.
    refuseRest(rest.filter((word) => word !== "--json"));
    const loggedIn = isSignedIn(steering);
    process.stdout.write(
      `${JSON.stringify({ loggedIn, authMethod: loggedIn ? "claude.ai" : "none" }, null, 2)}\n`,
    );
    return loggedIn ? 0 : 1;
  }
  // Must come before the throw below: other first words give null, but "mcp" or "auth" with an
  // unknown second word is an error.
  if (first !== "mcp" && first !== "auth") return null;
  if (first === "mcp" && second === "list") return listServers(steering, rest);
  if (first === "mcp" && second === "get") return showServer(steering, rest);
  if (first === "mcp" && second === "add") return addServer(rest);
  if (first === "mcp" && second === "remove") return removeServer(rest);
  throw new UsageError(`error: unknown command '${args.join(" ")}'`);
}

/** @param {Steering} steering */
export function isSignedIn(steering) {
  // The setting wins. The credentials file counts only if the setting is false, which lets a login
  // made in the terminal last until the next start.
  if (steering.settings().signedIn) return true;
  return steering.program === "claude" && existsSync(join(configFolder(), ".credentials.json"));
}

/**
 * @param {Steering} steering
 * @param {string[]} rest
 */
async function listServers(steering, rest) {
  refuseRest(rest);
  const { mcpServers, mcpDelayMs = 0, mcpFails } = steering.settings();
  // Comes before the failure check, so a failing list takes just as long.
  await sleep(mcpDelayMs);
  if (mcpFails) {
    process.stderr.write("Could not read the MCP servers.\n");
    return 1;
  }
  // The later spread wins: a user's server replaces one of the same name from the settings.
  const servers = Object.entries({ ...mcpServers, ...userServers().servers });
  const lines = servers.map(([name, server]) => `${name}: ${commandOf(server)} - ✓ Connected`);
  process.stdout.write(
    lines.length
      ? `Checking MCP server health...\n\n${lines.join("\n")}\n`
      : "No MCP servers configured. Use `claude mcp add` to add a server.\n",
  );
  return 0;
}

/**
 * @param {Steering} steering
 * @param {string[]} rest
 */
async function showServer(steering, [name = "", ...rest]) {
  refuseRest(rest);
  const { mcpServers, mcpDelayMs = 0 } = steering.settings();
  await sleep(mcpDelayMs);
  const servers = { ...mcpServers, ...userServers().servers };
  // Without the own-property check, a name such as "constructor" would find an inherited member.
  const server = Object.hasOwn(servers, name) ? servers[name] : undefined;
  if (!server) {
    process.stderr.write(`No MCP server found with name: "${name}".\n`);
    return 1;
  }
  const facts = [
    "Scope: User config (available in all your projects)",
    "Status: ✓ Connected",
    "Type: stdio",
    `Command: ${server.command}`,
    `Args: ${(server.args ?? []).join(" ")}`,
  ];
  process.stdout.write(`${name}:\n${facts.map((fact) => `  ${fact}\n`).join("")}`);
  return 0;
}

/** @param {string[]} words */
function addServer(words) {
  // For "--scope user files -- node main.js --port 1", the name is "files", the command "node" and
  // args ["main.js", "--port", "1"]. Words after the command belong to the server, so none are
  // refused.
  const [scopeFlag, scope, name, dashes, command, ...args] = words;
  if (scopeFlag !== "--scope" || scope !== "user" || !name || dashes !== "--" || !command) {
    throw new UsageError(`error: unknown form of 'mcp add': ${words.join(" ")}`);
  }
  const { servers, save } = userServers();
  // Looks only in the user's file, so a name from the test's settings can still be added.
  if (Object.hasOwn(servers, name)) {
    process.stderr.write(`MCP server ${name} already exists in user config\n`);
    return 1;
  }
  save({ ...servers, [name]: { command, args } });
  process.stdout.write(
    `Added stdio MCP server ${name} with command: ${[command, ...args].join(" ")} to user config\n`,
  );
  return 0;
}

/** @param {string[]} words */
function removeServer([name = "", scopeFlag, scope, ...rest]) {
  refuseRest(rest);
  if (scopeFlag !== "--scope" || scope !== "user")
    throw new UsageError("error: 'mcp remove' needs --scope user");
  const { servers, save } = userServers();
  if (!Object.hasOwn(servers, name)) {
    process.stderr.write(`No user-scoped MCP server found with name: ${name}\n`);
    return 1;
  }
  const { [name]: _, ...others } = servers;
  save(others);
  process.stdout.write(`Removed MCP server ${name} from user config\n`);
  return 0;
}

/** Returns the MCP servers that the user has registered, from the agent's own file in the home folder. */
function userServers() {
  const file = join(homedir(), ".claude.json");
  const config = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
  /** @type {Record<string, Server>} */
  const servers = config.mcpServers ?? {};
  /** @param {Record<string, Server>} mcpServers */
  const save = (mcpServers) => {
    // Spreading the config keeps its other keys, such as the projects. The rename replaces the
    // file in one step, so a reader never finds it half written.
    writeFileSync(`${file}.${process.pid}`, JSON.stringify({ ...config, mcpServers }, null, 2), {
      mode: 0o600,
    });
    renameSync(`${file}.${process.pid}`, file);
  };
  return { servers, save };
}

/** @param {Server} server */
function commandOf({ command, args = [] }) {
  return [command, ...args].join(" ");
}

/** @param {string[]} rest */
function refuseRest(rest) {
  // Comparing with undefined refuses an empty word too.
  if (rest[0] !== undefined) throw new UsageError(`error: unknown argument '${rest[0]}'`);
}
