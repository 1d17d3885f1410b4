import { approvedEntries, saveFolderApproval } from "./approvals.js";
import { fingerprintOf } from "./entry.js";
import { type ScanOptions, scanFolder } from "./scan-folder.js";
import { FolderNotTrustedError, StaleFingerprintError } from "./trust-errors.js";
import type {
  FolderTrustEntry,
  FolderTrustScan,
  FolderTrustState,
  FolderTrustStatus,
  MarkedTrustEntry,
  TrustScope,
} from "./types.js";

export { listFolderApprovals, removeFolderApproval } from "./approvals.js";
export { scanFolder } from "./scan-folder.js";
export { FolderNotTrustedError, StaleFingerprintError } from "./trust-errors.js";

/** What a folder would run, and whether the user allowed it. */
export async function folderTrustState(
  path: string,
  scope: TrustScope = "all",
  options: ScanOptions = {},
): Promise<FolderTrustStatus> {
  return trustStateOfScan(await scanFolder(path, options), scope);
}

export function trustStateOfScan(scan: FolderTrustScan, scope: TrustScope): Promise<FolderTrustStatus> {
  return compareWithApproval(scan, scope === "git" ? scan.gitEntries : scan.entries);
}

export async function isFolderTrusted(
  path: string,
  scope: TrustScope = "all",
  options: ScanOptions = {},
): Promise<boolean> {
  return isTrusted(await folderTrustState(path, scope, options));
}

/** The gate before everything that could run a folder's own programs. */
export async function assertFolderTrusted(
  path: string,
  scope: TrustScope = "all",
  options: ScanOptions = {},
): Promise<void> {
  const status = await folderTrustState(path, scope, options);
  if (!isTrusted(status)) throw new FolderNotTrustedError(status, scope);
}

function isTrusted({ state }: FolderTrustStatus): boolean {
  return state === "nothing-found" || state === "allowed";
}

/** Arguments that make the agent leave a folder's settings and tool servers alone, where nobody can be asked. */
export async function untrustedAgentFlags(path: string): Promise<string[]> {
  const isAllowed = await isFolderTrusted(path, "all", { fresh: true });
  return isAllowed ? [] : ["--setting-sources", "user", "--strict-mcp-config"];
}

/** Allows exactly the list that the user was shown, known by its fingerprint. */
export async function approveFolder(path: string, fingerprint: string): Promise<FolderTrustStatus> {
  const scan = await scanFolder(path, { fresh: true });
  if (scan.fingerprint !== fingerprint) throw new StaleFingerprintError();
  if (scan.entries.length > 0) await saveFolderApproval(scan.key, scan.displayName, scan.entries);
  return compareWithApproval(scan, scan.entries);
}

async function compareWithApproval(
  { key, root, displayName }: FolderTrustScan,
  entries: readonly FolderTrustEntry[],
): Promise<FolderTrustStatus> {
  const approved = await approvedEntries(key);
  const ids = new Set(approved?.map((entry) => entry.id));
  const settings = new Set(approved?.map(settingOf));
  const marked = entries.map((entry): MarkedTrustEntry => {
    if (ids.has(entry.id)) return { ...entry, mark: null };
    return { ...entry, mark: settings.has(settingOf(entry)) ? "changed" : "new" };
  });
  const state = stateOf(marked, approved !== null);
  return { state, key, root, displayName, entries: marked, fingerprint: fingerprintOf(entries) };
}

/** The same for a setting whatever its value. */
function settingOf({ group, key, source }: FolderTrustEntry): string {
  return [group, key, source].join("\0");
}

function stateOf(entries: readonly MarkedTrustEntry[], hasRecord: boolean): FolderTrustState {
  if (entries.length === 0) return "nothing-found";
  if (entries.every((entry) => entry.mark === null)) return "allowed";
  return hasRecord ? "changed" : "not-allowed";
}
