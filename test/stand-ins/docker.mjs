// Stands in for `docker`. Containers, volumes and networks are kept between calls. Of a running container, only the
// published ports are real. They answer every request with 200.
import { spawn } from "node:child_process";
import { randomBytes } from "node:crypto";
import { join } from "node:path";
import { changeState } from "./state.mjs";

/**
 * The state that `docker` starts from while its file doesn't exist yet. Commands alter these lists
 * or put new ones in their place, and `changeState` then writes the whole object back.
 */
const nothing = { images: [], containers: [], volumes: [], networks: [] };

/**
 * Maps one or two words of a call to a handler. A handler gets the state and the words from
 * `readWords`, and returns a reply. A reply with an error still stores what was changed before it.
 * A thrown error stores nothing.
 */
const commands = {
  version: (_, { options }) => ({
    stdout: `${fill(options["--format"]?.[0] ?? "", { "Server.Version": "27.0.0" })}\n`,
  }),
  "image inspect": (state, { words: [image] }) =>
    state.images.includes(image) ? { stdout: "[{}]\n" } : failed(`Error: No such image: ${image}`),
  pull(state, { words: [image] }) {
    // A second pull of the same image must not list it twice.
    if (!state.images.includes(image)) state.images.push(image);
    return { stdout: `${image}\n` };
  },
  ps(state, { options }) {
    // `readWords` doesn't split joined flags, so `-aq` is a key of its own and has to be checked
    // beside `-a`.
    const all = "-a" in options || "-aq" in options;
    const shown = state.containers.filter(
      (item) => (all || item.running) && matches(item, options["--filter"]),
    );
    return lines(shown, options, "ID");
  },
  port(state, { words: [name, port] }) {
    const container = find(state.containers, name);
    if (!container) return failed(`Error: No such container: ${name}`);
    // `ports` leads from the container's port to the one on this machine. A stopped container
    // publishes nothing, so it gets the same error as an unknown port.
    const published = container.running ? container.ports[port] : undefined;
    return published
      ? { stdout: `127.0.0.1:${published}\n` }
      : failed(`Error: No public port '${port}/tcp' published for ${name}`);
  },
  run(state, { options, words: [image] }) {
    const name = options["--name"]?.[0] ?? `container-${state.containers.length}`;
    // Both checks come before `open`, so a refused call leaves neither a process nor an entry
    // behind.
    if (find(state.containers, name))
      return failed(`Conflict. The container name "/${name}" is already in use.`);
    const network = options["--network"]?.[0];
    if (network && !find(state.networks, network)) return failed(`network ${network} not found`);
    const ports = (options["-p"] ?? []).map((text) => text.split(":").reverse());
    const container = { ...made(name, options), image, ports: Object.fromEntries(ports) };
    open(container);
    state.containers.push(container);
    return { stdout: `${container.id}\n` };
  },
  start(state, { words: [name] }) {
    const container = find(state.containers, name);
    if (!container) return failed(`Error: No such container: ${name}`);
    // Starting a running container again would overwrite its `pid`, and `shut` could then no
    // longer end the first process.
    if (!container.running) open(container);
    return { stdout: `${name}\n` };
  },
  stop(state, { words: [name] }) {
    const container = find(state.containers, name);
    if (!container) return failed(`Error: No such container: ${name}`);
    shut(container);
    return { stdout: `${name}\n` };
  },
  rm(state, { words, options }) {
    // The processes have to end before `remove` drops the entries, because only an entry knows its
    // `pid`.
    for (const name of words) {
      const container = find(state.containers, name);
      if (container) shut(container);
    }
    return remove(state, "containers", words, "-f" in options, (name) => `No such container: ${name}`);
  },
  "network create"(state, { options, words: [name] }) {
    if (find(state.networks, name)) return failed(`network with name ${name} already exists`);
    state.networks.push(made(name, options));
    return { stdout: `${name}\n` };
  },
  "network rm": (state, { words }) =>
    remove(state, "networks", words, false, (name) => `network ${name} not found`),
  "network ls": (state, { options }) =>
    lines(
      state.networks.filter((item) => matches(item, options["--filter"])),
      options,
      "Name",
    ),
  "volume create"(state, { options, words: [name] }) {
    state.volumes.push(made(name, options));
    return { stdout: `${name}\n` };
  },
  "volume ls": (state, { options }) =>
    lines(
      state.volumes.filter((item) => matches(item, options["--filter"])),
      options,
      "Name",
    ),
  "volume rm": (state, { words, options }) =>
    remove(state, "volumes", words, "-f" in options, (name) => `get ${name}: no such volume`),
};

export function docker(root, args) {
  // Tries two words first: "network create" is a command, but "ps -a" isn't, so there the name is
  // just "ps". `Object.hasOwn` keeps inherited names such as "toString" from counting as commands.
  const length = Object.hasOwn(commands, args.slice(0, 2).join(" ")) ? 2 : 1;
  const name = args.slice(0, length).join(" ");
  // Undefined makes `tool.mjs` report a call without an answer.
  if (!Object.hasOwn(commands, name)) return undefined;
  return changeState(root, "docker", nothing, (state) =>
    commands[name](state, readWords(args.slice(length))),
  );
}

/**
 * Options without a value. Any other word that starts with "-" takes the next word as its value,
 * so a flag that is missing here would swallow the word after it.
 */
const flags = new Set(["-a", "-q", "-aq", "-f", "-v", "-d"]);

/**
 * Separates options from other words. `-v` is a flag in `rm`, but takes a value in `run`. Such a value contains a
 * colon.
 */
function readWords(args) {
  // For `run -d --name web -p 8080:80 nginx`, the options are { "-d": [], "--name": ["web"], "-p":
  // ["8080:80"] } and the words are ["nginx"]. A value has to be a word of its own, as
  // `--name=web` isn't split.
  const options = {};
  const words = [];
  for (let at = 0; at < args.length; at += 1) {
    const word = args[at];
    if (!word.startsWith("-")) {
      words.push(word);
    } else if (flags.has(word) && !(word === "-v" && args[at + 1]?.includes(":"))) {
      options[word] = [];
    } else {
      at += 1;
      // Values are collected in a list, because options such as `-p` and `--label` can be
      // repeated.
      options[word] = [...(options[word] ?? []), args[at]];
    }
  }
  return { options, words };
}

function made(name, options) {
  // Splits at the first "=" only: "rule=a=b" gives "rule" and "a=b". The split leaves an empty
  // third part, which `slice` drops.
  const labels = (options["--label"] ?? []).map((text) => text.split(/=(.*)/s).slice(0, 2));
  return {
    id: randomBytes(6).toString("hex"),
    name,
    labels: Object.fromEntries(labels),
    createdAt: `${new Date().toISOString().slice(0, 19).replace("T", " ")} +0000 UTC`,
  };
}

/**
 * Starts a container without the sandbox's environment, so that it doesn't count as a process that the test left
 * running.
 */
function open(container) {
  const script = join(import.meta.dirname, "container.mjs");
  // The script gets only the ports of this machine. `detached` and the ignored streams let it
  // outlive this short call.
  const child = spawn(process.execPath, [script, ...Object.values(container.ports)], {
    cwd: "/",
    env: {},
    detached: true,
    stdio: "ignore",
  });
  // Otherwise this process would wait for the container to end.
  child.unref();
  container.pid = child.pid;
  container.running = true;
}

function shut(container) {
  // The `pid` of a stopped container may belong to another process by now, so it must not be
  // killed again.
  if (!container.running) return;
  container.running = false;
  try {
    process.kill(container.pid, "SIGKILL");
  } catch {
    // It had no port or couldn't use it, so it has already ended.
  }
}

/**
 * Finds an item by its name or its whole id. The start of an id isn't enough.
 */
function find(list, name) {
  return list.find((item) => item.name === name || item.id === name);
}

function remove(state, kind, names, force, missing) {
  // Has to be worked out before the list is filtered, or the removed items would count as unknown
  // too. Known names are removed even if another one is unknown, and the error names only the
  // first unknown one.
  const unknown = names.filter((name) => !find(state[kind], name));
  state[kind] = state[kind].filter((item) => !names.includes(item.name) && !names.includes(item.id));
  return unknown.length > 0 && !force
    ? failed(`Error: ${missing(unknown[0])}`)
    : { stdout: `${names.join("\n")}\n` };
}

function matches(item, filters = []) {
  // An item has to fit all filters. Without filters, each item fits.
  return filters.every((filter) => {
    // "label=app=web" asks for the value "web", while "label=app" leaves `value` undefined and
    // accepts any value.
    const [, label, value] = /^label=([^=]+)(?:=(.*))?$/.exec(filter) ?? [];
    if (!label) throw new Error(`The stand-in for docker does not know the filter ${filter}`);
    return Object.hasOwn(item.labels, label) && (value === undefined || item.labels[label] === value);
  });
}

function lines(items, options, shown) {
  // Without `--format`, prints one field for each item. This also serves `-q`, for which `ps`
  // prints the ids.
  const format = options["--format"]?.[0] ?? `{{.${shown}}}`;
  const text = items.map((item) => {
    // Renames the fields to those of docker's templates. Networks and volumes have no `Image`, so
    // a template that asks them for it throws in `fill`.
    const { id: ID, name, image: Image, createdAt: CreatedAt, labels } = item;
    return `${fill(format, { ID, Names: name, Name: name, Image, CreatedAt }, labels)}\n`;
  });
  return { stdout: text.join("") };
}

/**
 * Fills in a template: `{{.Names}}\t{{.Label "app"}}` becomes the name, a tab and the value of the
 * label "app". The shell passes on `\t` as two characters, so they are replaced here.
 */
function fill(format, values, labels = {}) {
  return format
    .replaceAll("\\t", "\t")
    .replace(/\{\{\s*\.([\w.]+)(?:\s+"([^"]*)")?\s*\}\}/g, (_, field, label) => {
      // A label that an item lacks is empty, but an unknown field throws, so that a test notices
      // it.
      if (field === "Label") return labels[label] ?? "";
      if (values[field] === undefined) throw new Error(`The stand-in for docker does not know {{.${field}}}`);
      return values[field];
    });
}

function failed(stderr) {
  return { exit: 1, stderr: `${stderr}\n` };
}
