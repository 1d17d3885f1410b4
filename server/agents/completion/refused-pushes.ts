import { dirname } from "node:path";
import type { PushResult } from "../git/results.js";

interface Refusal {
  repository: string;
  push: PushResult;
}

/** Work that was meant to leave this machine and did not, by repository and branch. */
const refusals = new Map<string, Refusal>();

/** Keeps in mind how a push went, since a project may have several repositories to push again. */
export function notePush(repository: string, push: PushResult): void {
  const key = `${repository}\0${push.branch}`;
  if (push.state === "denied" || push.state === "rejected" || push.state === "failed") {
    refusals.set(key, { repository, push });
  } else refusals.delete(key);
}

/** The refused push of a repository's base, which may stem from an earlier try. */
export function refusedPush(repository: string, baseRef: string | null): PushResult | undefined {
  for (const refusal of refusals.values()) {
    const { branch } = refusal.push;
    const isBase = baseRef === branch || baseRef?.endsWith(`/${branch}`);
    if (refusal.repository === repository && isBase) return refusal.push;
  }
  return undefined;
}

/** Where a project's branch has to be pushed again: in its own folder, or in those of its repositories. */
export function repositoriesToPush(projectFolder: string, branch: string): string[] {
  const found = [...refusals.values()].filter(
    ({ repository, push }) => push.branch === branch && dirname(repository) === projectFolder,
  );
  return found.length > 0 ? found.map(({ repository }) => repository) : [projectFolder];
}
