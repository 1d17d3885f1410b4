import type { Card } from "../../../common/records/board.js";
import { isClosed, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { isTrashedForGood } from "../../../common/trashed-for-good.js";
import { sweepStaleEmulators } from "../../agents/session/emulator.js";
import { storedCards } from "../../agents/session/list-all-cards.js";
import type { ServerContext } from "../../api/context.js";
import { sweepStaleChipRuns } from "../../cowork/chip-files.js";
import { entryExists } from "../../lib/file-there.js";
import { sweepDeployCredentials } from "../../sites/wordpress/deploy-credentials.js";
import { readOwnCards } from "../../store/board/read-own-cards.js";
import { isCoworkCard, isCoworkRepo, isWordpressDeploysRepo } from "../../store/cowork/cowork-cards.js";
import { getProjectBoardPath } from "../../store/paths.js";
import type { ProjectWithSlug } from "../../store/projects/project-metas.js";
import { listAllProjects } from "./own-board.js";
import type { Pass } from "./pass.js";

/** A project's cards and sessions. `cards` is null if the board can't be read, or if its cards seem to be lost. */
interface ProjectWork {
  project: ProjectWithSlug;
  cards: readonly Readonly<Card>[] | null;
  sessions: readonly Readonly<SessionRecord>[];
}

/** Stops emulators and deletes files that no card needs any more. */
export async function sweepLeftOvers({ ctx, signal }: Pass): Promise<void> {
  const projects = await listAllProjects(ctx);
  if (!projects) return;
  const work = await Promise.all(projects.map((project) => readWork(ctx, project)));
  if (signal.aborted) return;
  await Promise.all([sweepEmulators(work), pruneFilesOfCards(ctx, work)]);
}

async function readWork(ctx: ServerContext, project: ProjectWithSlug): Promise<ProjectWork> {
  const { slug } = project;
  const sessions = Object.values(await (await ctx.getSessionManager(slug)).list());
  const cards = await readOwnCards(ctx, slug).catch(() => null);
  const isLost = cards?.length === 0 && sessions.length > 0 && !(await isEmptied(project));
  return { project, cards: isLost ? null : cards, sessions };
}

/**
 * Whether a board has no cards because users have cleared it. If the file of a local board is missing, the cards may be
 * lost instead.
 */
async function isEmptied({ slug, cloudSynced }: ProjectWithSlug): Promise<boolean> {
  return cloudSynced === true || (await entryExists(getProjectBoardPath(slug)));
}

const isOpen = ({ columnId }: Readonly<Card>) => !isClosed(columnId);

/**
 * Stops the emulators of cards that don't need them any more. If a board can't be read, keeps the emulators of cards
 * with an open session.
 */
async function sweepEmulators(work: readonly ProjectWork[]): Promise<void> {
  const open = work.flatMap(({ cards, sessions }) => {
    const ids = new Set(cards?.filter(isOpen).map(({ id }) => id));
    return sessions.filter(({ taskId, state }) => (cards ? ids.has(taskId) : state !== "completed"));
  });
  await sweepStaleEmulators(open.map(({ taskId }) => taskId));
}

/**
 * Whether this project's cards can have files in the data directory: Cowork's have files of chips, and those of the
 * deploys project have credentials.
 */
const hasFiles = ({ project: { repoPath } }: ProjectWork) =>
  isCoworkRepo(repoPath) || isWordpressDeploysRepo(repoPath);

/**
 * Deletes the files of chips and deploys that no card needs any more. A card may have been moved to another project, so
 * this also checks all other boards that can be read.
 */
async function pruneFilesOfCards(ctx: ServerContext, work: readonly ProjectWork[]): Promise<void> {
  if (work.some((part) => hasFiles(part) && !part.cards)) return;
  const now = Date.now();
  const atWork = new Set(
    work
      .flatMap(({ sessions }) => sessions)
      .filter(({ state }) => state !== "completed" && state !== "failed")
      .map(({ taskId }) => taskId),
  );
  const live = await Promise.all(
    work.map(async ({ project, cards }) => {
      // Also read the project's local file. After the project has joined a team cloud, the file may still contain cards
      // whose sessions are running.
      const all = [...(cards ?? []), ...(await storedCards(project.slug))];
      return all.filter(
        (card) =>
          isCoworkCard(project, card) ||
          isOpen(card) ||
          atWork.has(card.id) ||
          ctx.terminalManager.isAlive(card.id) ||
          (card.columnId === TRASH_COLUMN && !isTrashedForGood(card, now)),
      );
    }),
  );
  await Promise.all([sweepStaleChipRuns(live.flat()), sweepDeployCredentials(live.flat())]);
}
