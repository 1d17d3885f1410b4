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

export interface FolderApprovalSummary {
  key: string;
  displayName: string;
  approvedAt: string;
  entryCount: number;
}

/** A person waits for the answer, so a lock that is held is told soon. */
const LOCK: LockTimes = { staleMs: 30_000, patienceMs: 2_000 };
const GROUPS: readonly FolderTrustGroup[] = ["git-settings", "git-hooks", "claude-settings", "mcp-servers"];

const approvalsPath = () => join(getDataDir(), "folder-trust.json");

/** What was allowed for a folder, or null when nothing ever was. */
export async function approvedEntries(key: string): Promise<readonly FolderTrustEntry[] | null> {
  return (await readApprovals()).get(key)?.entries ?? null;
}

export async function listFolderApprovals(): Promise<FolderApprovalSummary[]> {
  const approvals = [...(await readApprovals())].map(([key, { displayName, approvedAt, entries }]) => ({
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
    return approvals;
  });
}

/** False when there was nothing to remove. */
export async function removeFolderApproval(key: string): Promise<boolean> {
  let isRemoved = false;
  await updateApprovals((approvals) => {
    isRemoved = approvals.delete(key);
    return isRemoved ? approvals : null;
  });
  return isRemoved;
}

/** Changes the approvals while no other process can; a change that gives null writes nothing. */
export async function updateApprovals(change: (approvals: Approvals) => Approvals | null): Promise<void> {
  const path = approvalsPath();
  try {
    await updateJsonFile<JsonObject>(
      path,
      (stored) => {
        if (stored && !isApprovalsFile(stored)) throw new UnreadableFileError(path);
        const next = change(toApprovals(stored));
        return next ? { ...stored, version: 1, folders: Object.fromEntries(next) } : UNCHANGED;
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

let kept: { signature: string; approvals: Approvals } | null = null;

/** A file that can't be read allows nothing; it is the writers that must not replace it. */
async function readApprovals(): Promise<Approvals> {
  const path = approvalsPath();
  const signature = `${path}\0${await contentSignature(path)}`;
  if (kept?.signature === signature) return kept.approvals;
  const approvals = toApprovals(await readJsonFile<unknown>(path));
  kept = { signature, approvals };
  return approvals;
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
