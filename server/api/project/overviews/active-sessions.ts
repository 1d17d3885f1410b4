import type { Card } from "../../../../common/records/board.js";
import { IN_PROGRESS_COLUMN } from "../../../../common/records/columns.js";
import type { SessionRecord } from "../../../../common/records/session.js";
import { shownState } from "../../../agents/session/shown-state.js";
import { getMyTeamworkIdentityCached } from "../../../integrations/teamwork/teamwork-client.js";
import { errorMessage, logWarning } from "../../../lib/log.js";
import { cardFromRow } from "../../../store/board/cloud-rows.js";
import { readLastBoardOf } from "../../../store/board/last-board.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import type { ServerContext } from "../../context.js";
import { listedCards, withTimeLimit } from "./board-cards.js";
import { type DisplayState, sessionDisplayState, showsInActiveSessions } from "./display-state.js";
import { runningFocusSessions } from "./focus-rows.js";

/** A card or a Focus session that is being worked on or waits for the user. */
export interface ActiveSessionSummary {
  kind: "card" | "focus";
  /** The project's id. Empty for a Focus session outside of all projects. */
  projectSlug: string;
  projectName: string;
  /** The id of the card or of the Focus session. */
  taskId: string;
  taskTitle: string;
  state: DisplayState;
  needsInput: boolean;
  /** Empty for a Focus session. */
  columnId: string;
  updatedAt: string;
  startedAt: string;
  backgroundWork?: { count: number; descriptions: string[]; shellOnly: boolean };
}

const TAG = "activeSessions";

/**
 * Returns the active cards and Focus sessions, oldest first. Leaves out what can't be read, and throws only if nothing
 * else is left.
 */
export async function activeSessions(ctx: ServerContext): Promise<ActiveSessionSummary[]> {
  const [projects, myId] = await Promise.all([ctx.registry.listWithSlugs(), myTeamworkId()]);
  const failures: unknown[] = [];
  const orSkip = <T>(what: string, read: Promise<T>, nothing: T) =>
    read.catch((error: unknown) => {
      logWarning(TAG, `skipped ${what}: ${errorMessage(error)}`);
      failures.push(error);
      return nothing;
    });
  const cardRows = await Promise.all(
    projects.map((project) => orSkip(`project ${project.id}`, projectRows(ctx, project, myId), [])),
  );
  const nothing = { rows: [], cardKeys: new Set<string>() };
  const focus = await orSkip("Focus sessions", runningFocusSessions(ctx, projects), nothing);
  // A card that a Focus session works on is only shown as that session.
  const rows = cardRows.flat().filter((row) => !focus.cardKeys.has(keyOf(row)));
  const all = [...rows, ...focus.rows];
  if (all.length === 0 && failures.length > 0) throw failures[0];
  return all.sort(byStart);
}

/** Returns the user's id in Teamwork. Null if they don't use Teamwork, or if it doesn't answer. */
async function myTeamworkId(): Promise<string | null> {
  const silence = () => new Error("Teamwork did not answer.");
  const me = await withTimeLimit(getMyTeamworkIdentityCached(), silence).catch(() => null);
  return me && String(me.id);
}

async function projectRows(
  ctx: ServerContext,
  project: ProjectWithSlug,
  myId: string | null,
): Promise<ActiveSessionSummary[]> {
  const { id, slug, name } = project;
  const sessions = await (await ctx.getSessionManager(slug)).list();
  let failure: unknown = null;
  const cards = await listedCards(ctx, project).catch((error: unknown) => {
    failure = error;
    return lastKnownCards(ctx, project, Object.keys(sessions));
  });
  const rows = cards.flatMap((card) => {
    const session = Object.hasOwn(sessions, card.id) ? sessions[card.id] : undefined;
    const isMine = myId !== null && String(card.primaryAssigneeUserId) === myId;
    const row = session || isMine ? cardRow(ctx, card, session) : null;
    return row ? [{ ...row, projectSlug: id, projectName: name }] : [];
  });
  if (failure && rows.length === 0) throw failure;
  return rows;
}

/**
 * Returns the last known cards of a board that can't be read. Otherwise its working agents would be missing from the
 * list, and the user could neither answer nor stop them. If the copy of a shared board doesn't have an agent's card
 * yet, the card gets its id as title.
 */
async function lastKnownCards(
  { terminalManager }: ServerContext,
  { slug, cloudSynced, cloudBrain }: ProjectWithSlug,
  started: readonly string[],
): Promise<Readonly<Card>[]> {
  const copy = cloudSynced ? await readLastBoardOf(slug, cloudBrain).catch(() => null) : null;
  const rows = copy?.cards ?? [];
  const missing = started.filter((id) => terminalManager.isAlive(id) && !rows.some((row) => row.id === id));
  return [...rows, ...missing.map((id) => ({ id, title: id, column_id: IN_PROGRESS_COLUMN }))].map(
    cardFromRow,
  );
}

function cardRow(
  ctx: ServerContext,
  { id, title, columnId, createdAt, updatedAt }: Readonly<Card>,
  session: Readonly<SessionRecord> | undefined,
): Omit<ActiveSessionSummary, "projectSlug" | "projectName"> | null {
  const alive = ctx.terminalManager.isAlive(id);
  const state = sessionDisplayState({ columnId, state: session ? shownState(ctx, session) : null, alive });
  if (!showsInActiveSessions(columnId, alive, state)) return null;
  const work = session?.backgroundWork;
  return {
    kind: "card",
    taskId: id,
    taskTitle: title,
    state,
    needsInput: alive && ctx.terminalManager.needsInput(id),
    columnId,
    updatedAt: session?.updatedAt ?? updatedAt ?? new Date().toISOString(),
    startedAt: session?.startedAt ?? createdAt,
    ...(work && {
      backgroundWork: {
        count: work.count,
        descriptions: work.descriptions,
        shellOnly: work.shellOnly ?? false,
      },
    }),
  };
}

function keyOf({ projectSlug, taskId }: Pick<ActiveSessionSummary, "projectSlug" | "taskId">): string {
  return `${projectSlug}:${taskId}`;
}

function byStart(a: ActiveSessionSummary, b: ActiveSessionSummary): number {
  return (
    compareText(a.startedAt || a.updatedAt, b.startedAt || b.updatedAt) || compareText(keyOf(a), keyOf(b))
  );
}

function compareText(a: string, b: string): number {
  return a < b ? -1 : Number(a > b);
}
