import { basename, dirname } from "node:path";
import { renewOwnHooks } from "./agent-scan/renew-hooks.js";
import { approvedEntries, readAgentAccess, saveAgentAccess, saveFolderApproval } from "./approvals.js";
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

/** Returns what a folder would run, and whether the user has allowed it. */
export async function folderTrustState(
  path: string,
  scope: TrustScope = "all",
  options: ScanOptions = {},
): Promise<FolderTrustStatus> {
  return (await scanAndCompare(path, scope, options)).status;
}

async function scanAndCompare(path: string, scope: TrustScope, options: ScanOptions) {
  const scan = await scanFolder(path, options);
  const status = await trustStateOfScan(scan, scope);
  if (scope === "git" || isTrusted(status) || !(await renewOwnHooks(scan))) return { scan, status };
  const renewed = await scanFolder(path, { fresh: true });
  return { scan: renewed, status: await trustStateOfScan(renewed, scope) };
}

/**
 * Compares a scan with what the user has allowed. Except for the scope "git", the result also lists what only other
 * agents would run, so that a single "Allow" is enough for every agent.
 */
export function trustStateOfScan(scan: FolderTrustScan, scope: TrustScope): Promise<FolderTrustStatus> {
  return compareWithApproval(scan, scope);
}

export async function isFolderTrusted(
  path: string,
  scope: TrustScope = "all",
  options: ScanOptions = {},
): Promise<boolean> {
  return isTrusted(await folderTrustState(path, scope, options));
}

/**
 * Throws unless the user has allowed what a folder would run. Call this before everything that could run the folder's
 * own programs.
 */
export async function assertFolderTrusted(
  path: string,
  scope: TrustScope = "all",
  options: ScanOptions = {},
): Promise<void> {
  const { scan, status } = await scanAndCompare(path, scope, options);
  if (!isTrusted(status)) throw new FolderNotTrustedError(status, scope);
  // Ignore errors, because the next start then only asks the user more than necessary.
  if (scope !== "git") await noteAgentAccess(scan).catch(() => undefined);
}

/** Notes that an agent was allowed to start here. What Claude stores from now on counts as the user's answers. */
async function noteAgentAccess({ key, entries }: FolderTrustScan): Promise<void> {
  const access = await readAgentAccess(key);
  const answers = new Set(access?.answers);
  const known = answers.size;
  for (const { id, isLikeAnswer } of entries) if (isLikeAnswer) answers.add(id);
  if (!access || access.isOver || answers.size > known) await saveAgentAccess(key, { answers: [...answers] });
}

/**
 * Call this before starting an agent that doesn't ask the user, because it can store answers that the user never gave.
 * Earlier answers still count.
 */
export async function expectNoAnswers(path: string): Promise<void> {
  const { key } = await scanFolder(path);
  const access = await readAgentAccess(key);
  if (access && !access.isOver) await saveAgentAccess(key, { ...access, isOver: true });
}

function isTrusted({ state }: Pick<FolderTrustStatus, "state">): boolean {
  return state === "nothing-found" || state === "allowed";
}

/**
 * Returns flags with which the agent ignores a folder's settings and tool servers. For agents that start when the user
 * can't be asked. Empty if the folder is allowed.
 */
export async function untrustedAgentFlags(path: string): Promise<string[]> {
  const isAllowed = await isFolderTrusted(path, "all", { fresh: true });
  return isAllowed ? [] : ["--setting-sources", "user", "--strict-mcp-config"];
}

/** Allows exactly the list that the user saw, which its fingerprint identifies. */
export async function approveFolder(path: string, fingerprint: string): Promise<FolderTrustStatus> {
  const scan = await scanFolder(path, { fresh: true });
  if (scan.fingerprint !== fingerprint) throw new StaleFingerprintError();
  if (scan.entries.length > 0) await saveFolderApproval(scan.key, scan.displayName, scan.entries);
  // Also store this for the nested repositories. Otherwise the user would be asked again when git runs in one of them.
  for (const key of nestedKeys(scan.entries)) {
    const own = scan.entries.flatMap(({ nested }) => (nested?.key === key ? nested.entry : []));
    await saveFolderApproval(key, basename(basename(key) === ".git" ? dirname(key) : key), own);
  }
  return compareWithApproval(scan, "cursor");
}

const nestedKeys = (entries: readonly FolderTrustEntry[]) =>
  new Set(entries.flatMap(({ nested }) => nested?.key ?? []));

async function compareWithApproval(scan: FolderTrustScan, scope: TrustScope): Promise<FolderTrustStatus> {
  const { key, root, displayName } = scan;
  const entries = scope === "git" ? scan.gitEntries : scan.entries;
  const [approved, access] = await Promise.all([approvedEntries(key), readAgentAccess(key)]);
  const ids = new Set([...(approved ?? []).map((entry) => entry.id), ...(access?.answers ?? [])]);
  const ofNested = new Set<string>();
  for (const key of nestedKeys(entries))
    for (const { id } of (await approvedEntries(key)) ?? []) ofNested.add(`${key} ${id}`);
  const settings = new Set(approved?.map(settingOf));
  const marked = entries.map((entry): MarkedTrustEntry => {
    const { nested } = entry;
    if (nested && ofNested.has(`${nested.key} ${nested.entry.id}`)) return { ...entry, mark: null };
    if (ids.has(entry.id) || (entry.isLikeAnswer && access && !access.isOver))
      return { ...entry, mark: null };
    return { ...entry, mark: settings.has(settingOf(entry)) ? "changed" : "new" };
  });
  const inScope = marked.filter(({ group }) => scope === "cursor" || group !== "cursor-settings");
  const status = { key, root, displayName, entries: marked, fingerprint: fingerprintOf(entries) };
  const state = stateOf(inScope, approved !== null);
  const silence = scan.git?.silence;
  return silence && !isTrusted({ state }) ? { ...status, state: "unread", silence } : { ...status, state };
}

/** Identifies a setting without its value. */
function settingOf({ group, key, source }: FolderTrustEntry): string {
  return [group, key, source].join("\0");
}

function stateOf(entries: readonly MarkedTrustEntry[], hasRecord: boolean): FolderTrustState {
  if (entries.length === 0) return "nothing-found";
  if (entries.every((entry) => entry.mark === null)) return "allowed";
  return hasRecord ? "changed" : "not-allowed";
}
