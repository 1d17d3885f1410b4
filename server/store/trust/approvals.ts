import { join } from "node:path";
import { isObject, type JsonObject, ownEntries } from "../../../common/json.js";
import { LockTimeoutError, type LockTimes } from "../../lib/file-lock.js";
import { readJsonFile, UNCHANGED, UnreadableFileError, updateJsonFile } from "../json-file.js";
import { getDataDir } from "../paths.js";
import type { FolderTrustEntry, FolderTrustGroup } from "./types.js";
import { contentSignature } from "./watched-file.js";

/** What the user has allowed one folder to run. */
interface FolderApproval {
  displayName: string;
  /** When something was last allowed. */
  approvedAt: string;
  entries: FolderTrustEntry[];
}

/** By approval key: a repository's common git folder, or a folder's real path. */
type Approvals = Map<string, FolderApproval>;

/** Stored once an agent was allowed to start in a folder, even if nothing had to be approved. */
export interface AgentAccess {
  /** Ids of the settings that the user had approved in Claude itself by then. */
  answers: readonly string[];
  /**
   * Whether an agent that doesn't ask the user has worked there since. What such an agent stores isn't the user's
   * answer.
   */
  isOver?: boolean;
}
type AgentAccesses = Map<string, AgentAccess>;

export interface FolderApprovalSummary {
  key: string;
  displayName: string;
  approvedAt: string;
  entryCount: number;
}

/** The user is waiting, so give up soon if another process holds the lock. */
const LOCK: LockTimes = { staleMs: 30_000, patienceMs: 2_000 };
const GROUPS: readonly FolderTrustGroup[] = [
  "git-settings",
  "git-hooks",
  "claude-settings",
  "mcp-servers",
  "cursor-settings",
];

const approvalsPath = () => join(getDataDir(), "folder-trust.json");

/** Returns what the user has allowed for a folder. Null if there was never anything. */
export async function approvedEntries(key: string): Promise<readonly FolderTrustEntry[] | null> {
  return (await readFile()).approvals.get(key)?.entries ?? null;
}

/** Returns what is stored about the agents in a folder. Null if none was ever allowed to start there. */
export async function readAgentAccess(key: string): Promise<AgentAccess | null> {
  return (await readFile()).looks.get(key) ?? null;
}

export async function saveAgentAccess(key: string, access: AgentAccess): Promise<void> {
  await updateApprovals((_, accesses) => {
    accesses.set(key, access);
    return true;
  });
}

export async function listFolderApprovals(): Promise<FolderApprovalSummary[]> {
  const approvals = [...(await readFile()).approvals].map(([key, { displayName, approvedAt, entries }]) => ({
    key,
    displayName,
    approvedAt,
    entryCount: entries.length,
  }));
  return approvals.sort((a, b) => a.displayName.localeCompare(b.displayName));
}

/**
 * Adds to what the user has allowed. Earlier entries stay, so that a setting that changes back needs no new approval.
 */
export async function saveFolderApproval(
  key: string,
  displayName: string,
  entries: readonly FolderTrustEntry[],
): Promise<void> {
  await updateApprovals((approvals) => {
    const earlier = approvals.get(key)?.entries ?? [];
    const byId = new Map([...earlier, ...entries].map((entry) => [entry.id, entry]));
    approvals.set(key, { displayName, approvedAt: new Date().toISOString(), entries: [...byId.values()] });
    return true;
  });
}

/** Forgets what the user has allowed in a folder. Returns false if there was nothing to remove. */
export async function removeFolderApproval(key: string): Promise<boolean> {
  let isRemoved = false;
  await updateApprovals((approvals, accesses) => {
    isRemoved = approvals.delete(key);
    accesses.delete(key);
    return isRemoved;
  });
  return isRemoved;
}

/** Changes the approvals while no other process can. If `change` returns false, writes nothing. */
async function updateApprovals(
  change: (approvals: Approvals, accesses: AgentAccesses) => boolean,
): Promise<void> {
  const path = approvalsPath();
  try {
    await updateJsonFile<JsonObject>(
      path,
      (stored) => {
        if (stored && !isApprovalsFile(stored)) throw new UnreadableFileError(path);
        const [approvals, accesses] = [toApprovals(stored), toAgentAccesses(stored)];
        if (!change(approvals, accesses)) return UNCHANGED;
        const next = { ...stored, version: 1, folders: Object.fromEntries(approvals) };
        return accesses.size > 0 ? { ...next, looks: Object.fromEntries(accesses) } : next;
      },
      { lock: LOCK },
    );
  } catch (error) {
    if (!(error instanceof LockTimeoutError)) throw error;
    throw new Error("The approvals file is locked by another process. Try again.");
  } finally {
    kept = null;
  }
}

let kept: { signature: string; approvals: Approvals; looks: AgentAccesses } | null = null;

/**
 * Reads the approvals. A file that can't be read allows nothing. Only `updateApprovals` must refuse such a file,
 * because it would overwrite it.
 */
async function readFile(): Promise<{ approvals: Approvals; looks: AgentAccesses }> {
  const path = approvalsPath();
  const signature = `${path}\0${await contentSignature(path)}`;
  if (kept?.signature === signature) return kept;
  const stored = await readJsonFile<unknown>(path);
  kept = { signature, approvals: toApprovals(stored), looks: toAgentAccesses(stored) };
  return kept;
}

function isApprovalsFile(stored: JsonObject): boolean {
  return isObject(stored) && (stored.folders === undefined || isObject(stored.folders));
}

/** Skips incomplete entries and keeps the others, because users may have edited the file by hand. */
function toApprovals(stored: unknown): Approvals {
  const approvals: Approvals = new Map();
  for (const [key, folder] of ownEntries(isObject(stored) ? stored.folders : null)) {
    if (!isObject(folder) || !Array.isArray(folder.entries)) continue;
    approvals.set(key, {
      displayName: typeof folder.displayName === "string" ? folder.displayName : key,
      approvedAt: typeof folder.approvedAt === "string" ? folder.approvedAt : "",
      entries: folder.entries.map(toEntry).filter((entry) => entry !== null),
    });
  }
  return approvals;
}

function toAgentAccesses(stored: unknown): AgentAccesses {
  const accesses: AgentAccesses = new Map();
  for (const [key, access] of ownEntries(isObject(stored) ? stored.looks : null)) {
    if (!isObject(access) || !Array.isArray(access.answers)) continue;
    const answers = access.answers.filter((id) => typeof id === "string");
    accesses.set(key, { answers, ...(access.isOver === true && { isOver: true }) });
  }
  return accesses;
}

function toEntry(stored: unknown): FolderTrustEntry | null {
  if (!isObject(stored)) return null;
  const { id, key, value, source, when } = stored;
  const group = GROUPS.find((name) => name === stored.group);
  const texts = [id, key, value, source, when];
  if (!group || !texts.every((text) => typeof text === "string")) return null;
  return {
    id: String(id),
    group,
    key: String(key),
    value: String(value),
    source: String(source),
    when: String(when),
  };
}
