/*
 * Collects the texts in the old tool's folders and sends them to the team cloud. Each folder is
 * matched to a registered project by its parent path, examined, and turned into a list of snippets
 * with one outcome. A digest of the snippets is compared with the state file, so unchanged folders
 * aren't sent twice to the same cloud. Digests of this run are written in one update after the
 * last folder, and just for folders that were sent without an error.
 */
import { readdir, readFile } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, resolve, sep } from "node:path";
import { ownValue } from "../../../common/json.js";
import { truncateText } from "../../../common/truncate-text.js";
import { digestOf } from "../../lib/digest.js";
import { isFolder } from "../../lib/file-there.js";
import { errorMessage } from "../../lib/log.js";
import { isRefusal } from "../../store/cloud/cloud-error.js";
import type { CloudAccess, StoreContext } from "../../store/context.js";
import { readStateFile, updateJsonFile } from "../../store/json-file.js";
import { getSkerrowMigrationPath } from "../../store/paths.js";
import { normalizeWorkersUrl } from "../../store/projects/cloud-binding.js";
import { MemoryCloudClient } from "../memory/memory-cloud-client.js";
import { sendSnippets } from "./send-snippets.js";
import { bugLogSnippets, dedupedBugs, knowledgeSnippets, memoryLogSnippets } from "./snippets.js";

export interface MigrationOptions {
  /** Whether to send the texts. Otherwise the result only says what would be sent. */
  apply: boolean;
  scanRoot?: string;
  homeSkerrow?: string;
  /** Migrates only these folders. Defaults to all that `discoverSkerrowDirs` finds. */
  skerrowDirs?: readonly string[];
  includeOptedOut?: boolean;
  includeActivityLog?: boolean;
  cloud: CloudAccess | null;
}

export interface MigrationOutcome {
  skerrowDir: string;
  root: string;
  slug: string | null;
  registered: boolean;
  excluded: boolean;
  excludeReason?: string;
  label: string;
  buglogRaw: number;
  buglogCollapsed: number;
  voxburyCount: number;
  memoryCount: number;
  memoryTelemetryCount: number;
  totalSnippets: number;
  /** Whether the folder was skipped, because the cloud already has its texts. */
  skipped: boolean;
  applied: boolean;
  sent: number;
  /** The number of texts that the team cloud refused, because an admin has removed them from the brain. */
  refused: number;
  enqueued: number;
  deduped: number;
  error?: string;
}

export interface MigrationResult {
  discovered: number;
  outcomes: MigrationOutcome[];
  applied: boolean;
  stateWriteError?: string;
}

/** What was sent from each folder, and to which cloud. Old entries name no cloud. */
type MigrationRecord = Record<string, { hash: string; migratedAt: string; cloud?: string }>;

/**
 * Counts the levels of folders that are listed, with `scanRoot` as the first. The deepest match is
 * therefore `scanRoot/a/b/c/d/e/.skerrow`.
 */
const MAX_DEPTH = 6;

/** Finds all folders of the old memory tool below `scanRoot`, and the one in the home folder. */
export async function discoverSkerrowDirs({
  scanRoot = join(homedir(), "Sites"),
  homeSkerrow = join(homedir(), ".skerrow"),
}: Pick<MigrationOptions, "scanRoot" | "homeSkerrow"> = {}): Promise<string[]> {
  const found = new Set<string>();
  const check = async (folder: string, depth: number): Promise<void> => {
    // A folder that is missing or can't be read counts as empty, so it doesn't end the whole scan.
    const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
    for (const entry of entries) {
      if (!entry.isDirectory() || entry.name === "node_modules" || entry.name === ".git") continue;
      const path = join(folder, entry.name);
      // A match is recorded but not searched itself.
      if (entry.name === ".skerrow") found.add(path);
      else if (depth < MAX_DEPTH) await check(path, depth + 1);
    }
  };
  await check(resolve(scanRoot), 1);
  // Made absolute like the scanned paths, so that the set keeps one entry if the scan has found
  // the home folder already.
  const home = resolve(homeSkerrow);
  if (await isFolder(home)) found.add(home);
  return [...found].sort();
}

export async function extractSkerrowDir(folder: string, { includeActivityLog = false } = {}) {
  // A file that can't be read becomes an empty text, so a folder with just one of the three still
  // yields its snippets.
  const read = (name: string) => readFile(join(folder, name), "utf8").catch(() => "");
  const [knowledge, bugLog, log] = await Promise.all(["voxbury.md", "buglog.json", "memory.md"].map(read));
  const voxbury = knowledgeSnippets(knowledge ?? "");
  const { bugs, raw, collapsed } = dedupedBugs(bugLog ?? "");
  const memory = memoryLogSnippets(log ?? "", { includeActivityLog });
  // The counts per source are taken before equal snippets are merged. With 3 from `voxbury.md`, 2
  // from the memory log and one text in both, the counts stay 3 and 2 but 4 snippets remain.
  return {
    snippets: [...new Set([...voxbury, ...bugLogSnippets(bugs), ...memory.snippets])],
    buglogRaw: raw,
    buglogCollapsed: collapsed,
    voxburyCount: voxbury.length,
    memoryCount: memory.snippets.length,
    memoryTelemetryCount: memory.telemetry,
  };
}

/**
 * Sends the files of the old memory tool to the team's memory, and changes nothing in its folders. Without `apply`,
 * only reports what it would send.
 */
export async function migrateSkerrowData(
  { registry }: Pick<StoreContext, "registry">,
  options: MigrationOptions,
): Promise<MigrationResult> {
  const folders = options.skerrowDirs ?? (await discoverSkerrowDirs(options));
  // Drops projects without a path, because `resolve("")` gives the current working directory and
  // could match a folder by accident.
  const projects = (await registry.listWithSlugs()).filter(({ repoPath }) => repoPath);
  const path = getSkerrowMigrationPath();
  const record = (await readStateFile<MigrationRecord>(path)).value ?? {};
  // Kept apart from `record`, so that the final update adds this run's entries to whatever the
  // file holds by then.
  const finished: MigrationRecord = {};
  const cloud = options.cloud && normalizeWorkersUrl(options.cloud.workersUrl);
  const outcomes: MigrationOutcome[] = [];
  for (const skerrowDir of folders) {
    const root = dirname(resolve(skerrowDir));
    const project = projects.find(({ repoPath }) => resolve(repoPath) === root);
    const { outcome, snippets } = await examine(skerrowDir, root, project, options);
    outcomes.push(outcome);
    // Such a folder still appears in the outcomes, but gets no digest and no entry in the state
    // file.
    if (outcome.excluded || snippets.length === 0) continue;
    // Covers the snippets in their order, so a changed, added or moved text makes the folder count
    // as new. So does `includeActivityLog` if it changes the snippets.
    const hash = digestOf(snippets.join(" "));
    const sent = ownValue(record, skerrowDir);
    // Send the texts again if another organization's cloud got them. This cloud needs them, too, because the folder may
    // be removed next.
    const isOfAnother = cloud && sent?.cloud && sent.cloud !== cloud;
    // With an equal digest, an entry for cloud A is skipped when sending to A and sent again to B.
    // An entry that names no cloud is skipped for both.
    outcome.skipped = sent?.hash === hash && !isOfAnother;
    if (outcome.skipped || !options.apply || !options.cloud) continue;
    Object.assign(outcome, await send(options.cloud, outcome, snippets));
    // Leaves the folder out of the state file, so the next run sends all its snippets again,
    // including those that got through.
    if (outcome.error) continue;
    outcome.applied = true;
    finished[skerrowDir] = { hash, migratedAt: new Date().toISOString(), ...(cloud && { cloud }) };
  }
  const result = { discovered: folders.length, outcomes, applied: options.apply };
  if (Object.keys(finished).length === 0) return result;
  // The texts are in the cloud by now, so a failed write is reported next to the outcomes instead
  // of hiding them behind an exception.
  try {
    await updateJsonFile<MigrationRecord>(path, (current) => ({ ...current, ...finished }));
    return result;
  } catch (error) {
    return { ...result, stateWriteError: `could not record migration state: ${errorMessage(error)}` };
  }
}

/**
 * Decides whether a folder takes part, and reads its files just in that case. An excluded folder
 * gets zero counts and no snippets, which makes the caller pass over it.
 */
async function examine(
  skerrowDir: string,
  root: string,
  project: { slug: string; syncSkerrow?: boolean } | undefined,
  { includeActivityLog, includeOptedOut }: MigrationOptions,
): Promise<{ outcome: MigrationOutcome; snippets: string[] }> {
  // Looks at each part of the path, so a folder at any depth below `worktrees` is left out.
  const isNested = skerrowDir.split(sep).some((part) => part === "worktrees" || part === ".worktrees");
  const isOptedOut = project?.syncSkerrow === false && !includeOptedOut;
  // Makes a label for folders without a project: "My App!" becomes "my-app-" and then "my-app". A
  // name without Latin letters or digits ends up empty, and the label falls back to
  // "unregistered".
  const name = basename(root)
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, "-")
    .replace(/^-|-$/g, "");
  // The worktree check comes first, and `includeOptedOut` doesn't lift it.
  const excludeReason = isNested
    ? "nested under a git worktree checkout, not a real project root"
    : isOptedOut
      ? "project opted out via meta.syncSkerrow === false"
      : undefined;
  const { snippets, ...counts } = excludeReason
    ? {
        snippets: [],
        buglogRaw: 0,
        buglogCollapsed: 0,
        voxburyCount: 0,
        memoryCount: 0,
        memoryTelemetryCount: 0,
      }
    : await extractSkerrowDir(skerrowDir, { includeActivityLog });
  const outcome: MigrationOutcome = {
    skerrowDir,
    root,
    slug: project?.slug ?? null,
    registered: project !== undefined,
    excluded: excludeReason !== undefined,
    ...(excludeReason && { excludeReason }),
    label: project?.slug ?? (name || "unregistered"),
    ...counts,
    totalSnippets: snippets.length,
    skipped: false,
    applied: false,
    sent: 0,
    refused: 0,
    enqueued: 0,
    deduped: 0,
  };
  return { outcome, snippets };
}

type Sent = Pick<MigrationOutcome, "sent" | "refused" | "enqueued" | "deduped" | "error">;

/**
 * Snippets of a registered project go out together under its slug. Without a slug, each is saved
 * on its own as a note for the whole organization, and the label in its tags tells where it came
 * from.
 */
async function send(
  cloud: CloudAccess,
  { slug, label }: MigrationOutcome,
  snippets: readonly string[],
): Promise<Sent> {
  const client = new MemoryCloudClient(cloud);
  if (slug !== null) {
    const { sent, enqueued, deduped, error } = await sendSnippets(client, slug, snippets);
    return { sent: sent.length, refused: 0, enqueued, deduped, ...(error && { error }) };
  }
  const result = { sent: 0, refused: 0, enqueued: 0, deduped: 0 };
  for (const snippet of snippets) {
    // The title is the snippet's first line, cut by `truncateText` with a limit of 80. If that
    // line is empty, the label is used, as in "my-app memory".
    const title = truncateText(snippet.split("\n")[0] ?? "", 80) || `${label} memory`;
    const tags = ["skerrow-migration", `project:${label}`];
    try {
      await client.save(null, { type: "note", title, body: snippet, tags, scope: "org" });
      result.sent += 1;
    } catch (error) {
      // A 409 refusal concerns this one snippet, so it is counted and the loop goes on. Another
      // error ends the loop, and the result keeps the counts reached so far.
      if (!isRefusal(error, 409)) return { ...result, error: errorMessage(error) };
      result.refused += 1;
    }
  }
  return result;
}

/**
 * Puts the counts of one outcome into a line for the user. With 8 of 10 sent, 3 queued, 5 known
 * and 2 refused, it reads "sent 8/10, 3 queued, 5 already known, 2 refused because an admin
 * removed them from the brain".
 */
export function pushSummary({
  sent,
  totalSnippets,
  enqueued,
  deduped,
  refused,
}: Pick<MigrationOutcome, "sent" | "totalSnippets" | "enqueued" | "deduped" | "refused">): string {
  const it = refused === 1 ? "it" : "them";
  const rest = refused > 0 ? `, ${refused} refused because an admin removed ${it} from the brain` : "";
  return `sent ${sent}/${totalSnippets}, ${enqueued} queued, ${deduped} already known${rest}`;
}
