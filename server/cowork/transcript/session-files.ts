import { join } from "node:path";
import { COWORK_BASE_REF } from "../../../common/cowork/cowork-project.js";
import { resultFilePath } from "../../../common/cowork/results.js";
import type { Card } from "../../../common/records/board.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { cardWorkOf } from "../../agents/completion/card-work.js";
import { findBase } from "../../agents/git/find-base.js";
import { forkOf } from "../../agents/git/read-refs.js";
import { filesOfSync } from "../../agents/memory/clear-synced-files.js";
import { entryExists } from "../../lib/file-there.js";
import { isCoworkRepo, isOwnRepo } from "../../store/cowork/cowork-cards.js";
import type { CoworkContext } from "../context.js";
import { filesOnBranch } from "./branch-files.js";
import { type ChangedFile, listChangedFiles } from "./changed-files.js";

export type CardBase = Pick<Card, "baseRef" | "repos" | "repoBaseRefs">;
type Project = Pick<ProjectMeta, "repoPath" | "repoBaseRefs">;

/** A checkout of a session, and the commit from which its agent started. */
interface StartCommit {
  worktree: string;
  commit: string;
}

export interface SessionFiles {
  /** The files to show, with the result first. */
  files: ChangedFile[];
  /** The number of all files, including those that aren't shown. */
  fileCount: number;
}

const SHOWN_FILES = 50;

/**
 * Returns the commits from which a session started, one for each of its repositories. Returns "HEAD" if that commit
 * isn't known, for example because the agent works in the project's own folder.
 */
export async function findStartCommits(
  project: Project,
  card: CardBase | null,
  workspace: string,
): Promise<StartCommit[]> {
  const work = await cardWorkOf(project, card, workspace);
  const folders = card?.repos?.length ? card.repos.map((repo) => join(workspace, repo)) : [workspace];
  // If the agent works in the project's own folder, don't search for its start commit, because others may have
  // committed there since.
  const repositories =
    work?.repositories ?? folders.map((worktree) => ({ worktree, repoPath: null, baseRef: null }));
  return Promise.all(
    repositories.map(async ({ worktree, repoPath, baseRef }) => {
      const [base] = (repoPath && (await findBase(repoPath, baseRef))?.refs) || [];
      return { worktree, commit: (base && (await forkOf(worktree, base, "HEAD"))) || "HEAD" };
    }),
  );
}

/**
 * Returns the files that have changed since the given commits, committed or not. Leaves out files that the sync of the
 * team's memory put there.
 */
export async function filesSince(beginnings: readonly StartCommit[], limit: number): Promise<ChangedFile[]> {
  const found = await Promise.all(
    beginnings.map(async ({ worktree, commit }) => {
      const ours = new Set((await filesOfSync(worktree)).map((file) => join(worktree, file)));
      const files = await listChangedFiles(worktree, { limit: limit + ours.size, since: commit });
      return files.filter(({ path }) => !ours.has(path));
    }),
  );
  return found.flat();
}

/**
 * The start commits by session folder. Cached, because the page asks every few seconds, and finding them takes several
 * processes.
 */
const known = new Map<string, Promise<StartCommit[]>>();
const MAX_KNOWN = 100;

function onceFound(workspace: string, find: () => Promise<StartCommit[]>): Promise<StartCommit[]> {
  const earlier = known.get(workspace);
  if (earlier) return earlier;
  const found = find();
  if (known.size >= MAX_KNOWN) known.clear();
  known.set(workspace, found);
  found.catch(() => known.delete(workspace));
  return found;
}

/** Returns the files that a session has created or changed, for the user. */
export async function sessionFiles(
  ctx: Pick<CoworkContext, "registry" | "getBoardManager">,
  slug: string,
  { taskId, workspacePath: workspace }: Readonly<SessionRecord>,
): Promise<SessionFiles> {
  const project = await ctx.registry.get(slug);
  if (!project) return { files: [], fileCount: 0 };
  const readCard = async () => (await ctx.getBoardManager(slug)).getCard(taskId);
  if (!(await entryExists(workspace))) {
    const card = isOwnRepo(project.repoPath) ? await readCard() : null;
    return shown(card ? await filesOnBranch(project.repoPath, card, workspace) : [], []);
  }
  if (isCoworkRepo(project.repoPath)) {
    const beginning = { worktree: workspace, commit: `refs/heads/${COWORK_BASE_REF}` };
    return shown(await filesSince([beginning], Number.POSITIVE_INFINITY), resultsIn(workspace));
  }
  const beginnings = await onceFound(workspace, async () =>
    findStartCommits(project, await readCard(), workspace),
  );
  return shown(await filesSince(beginnings, Number.POSITIVE_INFINITY), []);
}

const resultsIn = (workspace: string) =>
  (["page", "google-sheet"] as const).map((format) => join(workspace, resultFilePath(format)));

/** Puts the result first. Otherwise the user might only see pictures and notes. */
function shown(all: readonly ChangedFile[], results: readonly string[]): SessionFiles {
  const isResult = ({ path }: ChangedFile) => results.includes(path);
  const sorted = [...all.filter(isResult), ...all.filter((file) => !isResult(file))];
  return { files: sorted.slice(0, SHOWN_FILES), fileCount: all.length };
}
