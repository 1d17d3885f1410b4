/*
 * Prepares the server's session rows for display: splits them into sessions and templates, and
 * groups them by project. The functions leave their input unchanged, because filtering makes a new
 * array before each sort.
 */
import type { RpcOutputs } from "../../kit/rpc.js";

export type SessionRow = RpcOutputs["focus"]["list"][number];

export interface BoardProject {
  id: string;
  name: string;
  repoPath: string;
}

/** Sorts the rows into two lists. Leaves out blank sessions that aren't running, because nobody would miss them. */
export function splitSessionsAndTemplates(rows: readonly SessionRow[]): {
  sessions: SessionRow[];
  templates: SessionRow[];
} {
  // A session that was never started counts by its last update.
  const usedAt = ({ lastSpawnedAt, updatedAt }: SessionRow) => timeOf(lastSpawnedAt ?? updatedAt);
  const sessions = rows
    .filter(({ isTemplate, saved, running, isBlank }) => !isTemplate && (saved || running || !isBlank))
    .sort((a, b) => Number(b.running) - Number(a.running) || usedAt(b) - usedAt(a));
  const templates = rows
    .filter(({ isTemplate }) => isTemplate)
    .sort((a, b) => timeOf(b.updatedAt) - timeOf(a.updatedAt));
  return { sessions, templates };
}

function timeOf(iso: string): number {
  // An unreadable date gives NaN, which would break the sorting, so it counts as 0 and comes last.
  return Date.parse(iso) || 0;
}

const withoutSlash = (folder: string) => folder.replace(/\/+$/, "");

export function projectOfFolder(folder: string, projects: readonly BoardProject[]): BoardProject | null {
  const wanted = withoutSlash(folder);
  // Only the repository's own folder matches, not its subfolders. An empty folder or "/" matches
  // nothing.
  return (wanted && projects.find(({ repoPath }) => withoutSlash(repoPath) === wanted)) || null;
}

/** Returns the groups in the order of their first sessions. */
export function groupByProject(
  rows: readonly SessionRow[],
  projects: readonly BoardProject[],
): { label: string; rows: SessionRow[] }[] {
  const groups = new Map<string, SessionRow[]>();
  for (const row of rows) {
    const folder = row.workingProjectDir;
    // Skips empty parts, so "/work/shop/" gives "shop" and an empty folder gives undefined.
    const name = folder.split("/").findLast(Boolean);
    const label = projectOfFolder(folder, projects)?.name ?? name ?? "No folder";
    groups.set(label, [...(groups.get(label) ?? []), row]);
  }
  return [...groups].map(([label, members]) => ({ label, rows: members }));
}
