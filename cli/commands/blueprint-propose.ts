/*
 * Turns the options of one command into a single proposal and sends it to the server. The options
 * are parsed first, so a typing mistake is reported without any request. Then the server's port is
 * looked up, the blueprint reference becomes an id, and one mutation carries all changes together.
 * The small parsers throw BadOption, which is caught in one place and becomes a returned failure.
 * The server's answer says whether the changes were queued or applied, and which ones were
 * skipped.
 */
import { ROOT_BOARD } from "../../common/lab/board-tree.js";
import { BLUEPRINT_NAME_MAX, BLUEPRINT_NOTE_MAX } from "../../common/lab/limits.js";
import { BLUEPRINT_NODE_TYPES, isNodeType } from "../../common/lab/node-types.js";
import { blueprintSlug } from "../../common/lab/slug.js";
import { blueprintIdSchema, type ProposalInput } from "../../common/records/blueprint.js";
import { defaultConfig } from "../../common/records/default-config.js";
import { findLiveOwner } from "../../server/boot/ownership.js";
import { errorMessage } from "../../server/lib/log.js";
import { readJsonFile } from "../../server/store/json-file.js";
import { getConfigPath } from "../../server/store/paths.js";
import { fail, oneLine, print, printError } from "../output.js";
import { type ServerClient, serverRpcClient } from "../server-client.js";

/** The options of the command line. */
export interface ProposeOptions {
  blueprint: string;
  /**
   * Missing or blank means the root board.
   */
  board?: string;
  /**
   * Each entry is `type:Name`. Their order matters, because links refer to new nodes by position.
   */
  add?: readonly string[];
  /**
   * Each entry is `from->to` with an optional `:label`. An end can be an existing node id or the
   * position of a new node, such as r1.
   */
  link?: readonly string[];
  remove?: readonly string[];
  removeEdge?: readonly string[];
  rename?: readonly string[];
  note?: string;
}

/**
 * An expected problem, returned instead of thrown. Its text goes to the user as it is.
 */
type Failure = { ok: false; error: string };

/** Proposes changes to a blueprint. The running server decides whether to apply them or to ask the user. */
export async function runBlueprintPropose(options: ProposeOptions): Promise<void> {
  const parsed = parseProposeArgs(options);
  if (!parsed.ok) return fail(parsed.error);
  try {
    // The port of a live server wins over the configured one. If no live server is found, the
    // configured port is still tried, and a failed request ends in the catch below.
    const server = serverRpcClient((await findLiveOwner())?.port ?? (await configuredPort()));
    const found = await findBlueprint(server, options.blueprint);
    if (!found.ok) return fail(found.error);
    const { blueprintId } = found;
    const { proposal } = parsed;
    const result = await server.mutate("blueprint.propose", { blueprintId, proposal });
    if (result.mode === "propose") {
      const where = `Queued proposal ${result.proposalId} on blueprint ${blueprintId}`;
      print(`${where} — it waits in the Lab until the user accepts it.`);
    } else {
      print(`Applied to blueprint ${blueprintId} (this blueprint is set to direct writes).`);
      printList("Applied:", result.applied, print);
    }
    // Printed in both modes, because a queued proposal can have skipped parts too. These lines go
    // through printError, apart from the normal output.
    printList("Skipped:", result.skipped, printError);
  } catch (error) {
    fail(errorMessage(error));
  }
}

/** Finds a blueprint by its id, or by its name among those that cover this folder. */
async function findBlueprint(server: ServerClient, reference: string) {
  // An id needs no lookup. The empty list is enough then, since resolveBlueprintRef returns an id
  // before it looks at the list.
  const isId = asBlueprintId(reference) !== null;
  const known = isId ? [] : await server.query("blueprint.list", { dir: process.cwd() });
  return resolveBlueprintRef(known, reference);
}

/**
 * The file's content is unchecked, so a missing file value or a port that isn't a number, such as
 * "4000" in quotes, gives the default port.
 */
async function configuredPort(): Promise<number> {
  const config = await readJsonFile<{ port?: unknown }>(getConfigPath());
  return typeof config?.port === "number" ? config.port : defaultConfig().port;
}

function printList(heading: string, items: readonly string[], write: (line: string) => void): void {
  // An empty list prints nothing at all, not even its heading.
  for (const line of items.length > 0 ? [heading, ...items.map((item) => `  - ${item}`)] : []) {
    write(oneLine(line));
  }
}

/** Returns the id of the blueprint with this id or name. */
export function resolveBlueprintRef(
  blueprints: readonly { id: string; name: string }[],
  reference: string,
): { ok: true; blueprintId: string } | Failure {
  // The id check comes first, so a blueprint whose name looks like an id can't be reached by that
  // name.
  const id = asBlueprintId(reference);
  if (id !== null) return { ok: true, blueprintId: id };
  const wanted = reference.trim();
  // A name matches if it is equal apart from case, or if both give the same slug. The rest of the
  // matches are kept to detect an ambiguous name.
  const [found, ...others] = blueprints.filter(
    ({ name }) =>
      name.toLowerCase() === wanted.toLowerCase() || blueprintSlug(name) === blueprintSlug(wanted),
  );
  if (found && others.length === 0) return { ok: true, blueprintId: found.id };
  // With two or more matches, none is chosen. The message lists their ids, so that the user can
  // repeat the command with one of them.
  if (found) {
    const ids = [found, ...others].map((blueprint) => blueprint.id);
    return failure(`"${wanted}" matches ${ids.length} blueprints. Use the id: ${ids.join(", ")}`);
  }
  const slugs = blueprints.map(({ name }) => blueprintSlug(name));
  const known = slugs.length > 0 ? `. Available: ${slugs.join(", ")}` : ", and none cover it.";
  return failure(`No blueprint "${wanted}" is linked to this directory${known}`);
}

/**
 * Trims and lowercases before the check, so an id typed in capitals is accepted and returned in
 * lower case. Null means that the text must be a name.
 */
function asBlueprintId(reference: string): string | null {
  return blueprintIdSchema.safeParse(reference.trim().toLowerCase()).data ?? null;
}

/** Parses the options before anything is sent to the server. Returns the proposal, or the first error. */
export function parseProposeArgs(options: ProposeOptions): { ok: true; proposal: ProposalInput } | Failure {
  const { board = "", note = "", add = [], link = [], remove = [], removeEdge = [], rename = [] } = options;
  try {
    // The note is measured as given, with its outer spaces. A note of exactly the limit passes.
    if (note.length > BLUEPRINT_NOTE_MAX) {
      throw new BadOption(`--note is ${note.length} characters; the limit is ${BLUEPRINT_NOTE_MAX}.`);
    }
    const proposal: ProposalInput = {
      boardKey: board.trim() || ROOT_BOARD,
      note,
      addNodes: add.map(parseNewNode),
      addEdges: link.map(parseLink),
      removeNodeIds: remove.map((id) => parseId(id, "Bad --remove: the node id is empty.")),
      removeEdgeIds: removeEdge.map((id) => parseId(id, "Bad --remove-edge: the connection id is empty.")),
      renames: rename.map(parseRename),
    };
    // Comes after the parsers, so a malformed entry is reported before this. A note or a board
    // alone doesn't count as a change.
    if ([add, link, remove, removeEdge, rename].every(({ length }) => length === 0)) {
      throw new BadOption(
        "Nothing to propose. Pass at least one of --add, --link, --remove, --remove-edge or --rename.",
      );
    }
    return { ok: true, proposal };
  } catch (error) {
    // Other errors are not the user's input and are passed on. The caller parses outside its own
    // try, so they leave runBlueprintPropose as well.
    if (error instanceof BadOption) return failure(error.message);
    throw error;
  }
}

/**
 * Lets a parser give up from inside a `map` callback, and tells bad input apart from other errors.
 */
class BadOption extends Error {
  override name = "BadOption";
}

function failure(error: string): Failure {
  return { ok: false, error };
}

/** Parses "service:Billing Worker". Links can name the new node by its position, such as "r1". */
function parseNewNode(spec: string, index: number): ProposalInput["addNodes"][number] {
  const bad = `Bad --add "${spec}":`;
  const parts = splitAt(spec, ":");
  if (!parts) throw new BadOption(`${bad} expected type:Name (e.g. service:Billing Worker).`);
  const [word, name] = parts;
  // The type may be typed in any case: "Service:Billing" gives the type "service" and keeps the
  // name "Billing".
  const type = word.toLowerCase();
  if (!isNodeType(type)) {
    const known = `frontend, api, service, database, queue, table, worker (${BLUEPRINT_NODE_TYPES.length} types available)`;
    throw new BadOption(`${bad} unknown node type "${type}". Try one of ${known}.`);
  }
  if (!name) throw new BadOption(`${bad} the name after the colon is empty.`);
  assertShort(name, `${bad} the name`);
  // Positions count from 1 in the order of the --add options, so index 0 becomes "r1". Changing
  // this would break the links that name new nodes.
  return { ref: `r${index + 1}`, type, name, description: "" };
}

/** Parses "abc->r1:charges". */
function parseLink(spec: string): ProposalInput["addEdges"][number] {
  const bad = `Bad --link "${spec}":`;
  const ends = splitAt(spec, "->");
  if (!ends) throw new BadOption(`${bad} expected from->to[:label] (e.g. abc->r1:charges).`);
  const [from, rest] = ends;
  // Only the first colon after the arrow splits: "abc->r1:charges" gives "abc", then "r1" and
  // "charges". Without a colon, the whole rest is the target and the label is empty. Whether the
  // ends exist isn't checked here.
  const [to, label] = splitAt(rest, ":") ?? [rest, ""];
  if (!from || !to) throw new BadOption(`${bad} both endpoints are required (from->to).`);
  assertShort(label, `${bad} the label`);
  return { from, to, label, condition: "" };
}

/** Parses "abc=New Name". */
function parseRename(spec: string): ProposalInput["renames"][number] {
  const bad = `Bad --rename "${spec}":`;
  const parts = splitAt(spec, "=");
  if (!parts) throw new BadOption(`${bad} expected nodeId=New Name.`);
  // The split is at the first "=", so "abc=A=B" renames node "abc" to "A=B".
  const [nodeId, name] = parts;
  if (!nodeId || !name) throw new BadOption(`${bad} both a node id and a new name are required.`);
  assertShort(name, `${bad} the name`);
  return { nodeId, name };
}

/**
 * Refuses an id of nothing but spaces, and returns the others trimmed. The caller passes the whole
 * message, because it names the option.
 */
function parseId(id: string, problem: string): string {
  if (!id.trim()) throw new BadOption(problem);
  return id.trim();
}

/**
 * The limit itself is allowed. The callers pass trimmed text, so outer spaces don't count. An
 * empty label passes too.
 */
function assertShort(text: string, what: string): void {
  if (text.length > BLUEPRINT_NAME_MAX) {
    throw new BadOption(`${what} is ${text.length} characters; the limit is ${BLUEPRINT_NAME_MAX}.`);
  }
}

/** Returns the texts before and after the first `mark`, trimmed. Null if there is none. */
function splitAt(text: string, mark: string): [string, string] | null {
  // For "a->b" the mark is at 1 and is 2 long, so the parts are "a" and "b". Either part can be
  // empty, which the callers must check.
  const at = text.indexOf(mark);
  return at === -1 ? null : [text.slice(0, at).trim(), text.slice(at + mark.length).trim()];
}
