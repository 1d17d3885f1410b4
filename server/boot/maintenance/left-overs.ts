import type { Card } from "../../../common/records/board.js";
import { isClosed, TRASH_COLUMN } from "../../../common/records/columns.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { isTrashedForGood } from "../../../common/trashed-for-good.js";
import { sweepStaleEmulators } from "../../agents/session/emulator.js";
import { listAllCards } from "../../agents/session/list-all-cards.js";
import type { ServerContext } from "../../api/context.js";
import { sweepStaleChipRuns } from "../../cowork/chip-files.js";
import { entryExists } from "../../lib/file-there.js";
import { sweepDeployCredentials } from "../../sites/wordpress/deploy-credentials.js";
import { readOwnCards } from "../../store/board/read-own-cards.js";
import { isCoworkCard } from "../../store/cowork/cowork-cards.js";
import { getProjectBoardPath } from "../../store/paths.js";
import type { ProjectWithSlug } from "../../store/projects/project-metas.js";
import { listAllProjects } from "./own-board.js";
import type { Pass } from "./pass.js";

interface Work {
  cards: readonly Readonly<Card>[];
  /** Those among them whose results stay for as long as the card does. */
  coworkIds: readonly string[];
  sessions: readonly Readonly<SessionRecord>[];
}

/** Ends and removes what cards left behind that are gone. One project out of reach holds it back. */
export async function sweepLeftOvers({ ctx, signal }: Pass): Promise<void> {
  const work = await readAllWork(ctx);
  if (!work || signal.aborted) return;
  await Promise.all([sweepEmulators(work), pruneFilesOfCards(ctx, work)]);
}

/** Null as long as one of the projects can't say which cards it has. */
async function readAllWork(ctx: ServerContext): Promise<Work | null> {
  const projects = await listAllProjects(ctx);
  if (!projects) return null;
  const parts = await Promise.all(
    projects.map(async (project): Promise<Work | null> => {
      const { slug } = project;
      const cards = await readOwnCards(ctx, slug);
      const sessions = Object.values(await (await ctx.getSessionManager(slug)).list());
      if (!cards || (cards.length === 0 && sessions.length > 0 && !(await isEmptied(project)))) return null;
      const coworkIds = cards.filter((card) => isCoworkCard(project, card)).map(({ id }) => id);
      return { cards, coworkIds, sessions };
    }),
  );
  const known = parts.filter((part) => part !== null);
  if (known.length < parts.length) return null;
  return {
    cards: known.flatMap(({ cards }) => cards),
    coworkIds: known.flatMap(({ coworkIds }) => coworkIds),
    sessions: known.flatMap(({ sessions }) => sessions),
  };
}

/** Whether a board without cards is one that people have cleared, and not one whose file is missing. */
async function isEmptied({ slug, cloudSynced }: ProjectWithSlug): Promise<boolean> {
  return cloudSynced === true || (await entryExists(getProjectBoardPath(slug)));
}

const isOpen = ({ columnId }: Readonly<Card>) => !isClosed(columnId);

async function sweepEmulators({ cards, sessions }: Work): Promise<void> {
  const open = new Set(cards.filter(isOpen).map(({ id }) => id));
  await sweepStaleEmulators(sessions.map(({ taskId }) => taskId).filter((id) => open.has(id)));
}

async function pruneFilesOfCards(ctx: ServerContext, { sessions, coworkIds }: Work): Promise<void> {
  const now = Date.now();
  const atWork = new Set(
    sessions.filter(({ state }) => state !== "completed" && state !== "failed").map(({ taskId }) => taskId),
  );
  const withResults = new Set(coworkIds);
  const isLive = (card: Readonly<Card>) =>
    withResults.has(card.id) ||
    isOpen(card) ||
    atWork.has(card.id) ||
    ctx.terminalManager.isAlive(card.id) ||
    (card.columnId === TRASH_COLUMN && !isTrashedForGood(card, now));
  const live = (await listAllCards(ctx)).filter(isLive);
  await Promise.all([sweepStaleChipRuns(live), sweepDeployCredentials(live)]);
}
