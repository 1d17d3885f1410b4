import { join } from "node:path";
import { isObject, type JsonObject, ownEntries } from "../../../common/json.js";
import { LockTimeoutError, type LockTimes } from "../../lib/file-lock.js";
import { readJsonFile, UNCHANGED, UnreadableFileError, updateJsonFile } from "../json-file.js";
import { getDataDir } from "../paths.js";
import type { FolderTrustEntry, FolderTrustGroup } from "./types.js";
import { contentSignature } from "./watched-file.js";

/** What the user allowed one folder to run. */
interface FolderApproval {
  displayName: string;
  /** When something was last allowed. */
  approvedAt: string;
  entries: FolderTrustEntry[];
}

/** By approval key: a repository's common git folder, or a folder's real path. */
type Approvals = Map<string, FolderApproval>;

/** That an agent was let into a folder, also where nothing had to be allowed. */
export interface FolderLook {
  /** Ids of what the user has answered to Claude itself until the last look. */
  answers: readonly string[];
  /** An agent that asks nobody has worked there since: what it notes is no answer of the user's. */
  isOver?: boolean;
}
type Looks = Map<string, FolderLook>;

export interface FolderApprovalSummary {
  key: string;
  displayName: string;
  approvedAt: string;
  entryCount: number;
}

/** A person waits for the answer, so a lock that is held is told soon. */
const LOCK: LockTimes = { staleMs: 30_000, patienceMs: 2_000 };
const GROUPS: readonly FolderTrustGroup[] = [
  "git-settings",
  "git-hooks",
  "claude-settings",
  "mcp-servers",
  "cursor-settings",
];

const approvalsPath = () => join(getDataDir(), "folder-trust.json");

/** What was allowed for a folder, or null when nothing ever was. */
export async function approvedEntries(key: string): Promise<readonly FolderTrustEntry[] | null> {
  return (await readFile()).approvals.get(key)?.entries ?? null;
}

/** Null where no agent was ever let in. */
export async function lookAt(key: string): Promise<FolderLook | null> {
  return (await readFile()).looks.get(key) ?? null;
}

export async function saveLook(key: string, look: FolderLook): Promise<void> {
  await updateApprovals((_, looks) => {
    looks.set(key, look);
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

/** Adds to what was allowed before: a setting that changes back needs no new approval. */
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

/** False when there was nothing to remove. */
export async function removeFolderApproval(key: string): Promise<boolean> {
  let isRemoved = false;
  await updateApprovals((approvals, looks) => {
    isRemoved = approvals.delete(key);
    looks.delete(key);
    return isRemoved;
  });
  return isRemoved;
}

/** Changes the approvals while no other process can; a change that gives false writes nothing. */
async function updateApprovals(change: (approvals: Approvals, looks: Looks) => boolean): Promise<void> {
  const path = approvalsPath();
  try {
    await updateJsonFile<JsonObject>(
      path,
      (stored) => {
        if (stored && !isApprovalsFile(stored)) throw new UnreadableFileError(path);
        const [approvals, looks] = [toApprovals(stored), toLooks(stored)];
        if (!change(approvals, looks)) return UNCHANGED;
        const next = { ...stored, version: 1, folders: Object.fromEntries(approvals) };
        return looks.size > 0 ? { ...next, looks: Object.fromEntries(looks) } : next;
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

let kept: { signature: string; approvals: Approvals; looks: Looks } | null = null;

/** A file that can't be read allows nothing; it is the writers that must not replace it. */
async function readFile(): Promise<{ approvals: Approvals; looks: Looks }> {
  const path = approvalsPath();
  const signature = `${path}\0${await contentSignature(path)}`;
  if (kept?.signature === signature) return kept;
  const stored = await readJsonFile<unknown>(path);
  kept = { signature, approvals: toApprovals(stored), looks: toLooks(stored) };
  return kept;
}

function isApprovalsFile(stored: JsonObject): boolean {
  return isObject(stored) && (stored.folders === undefined || isObject(stored.folders));
}

/** The file may have been edited by hand: what is not whole is left out, and the rest still counts. */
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

function toLooks(stored: unknown): Looks {
  const looks: Looks = new Map();
  for (const [key, look] of ownEntries(isObject(stored) ? stored.looks : null)) {
    if (!isObject(look) || !Array.isArray(look.answers)) continue;
    const answers = look.answers.filter((id) => typeof id === "string");
    looks.set(key, { answers, ...(look.isOver === true && { isOver: true }) });
  }
  return looks;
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
