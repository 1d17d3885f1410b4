import type { Card } from "../../../../common/records/board.js";
import { DONE_COLUMN } from "../../../../common/records/columns.js";
import type { SessionRecord } from "../../../../common/records/session.js";
import { findOwnerTask } from "../../../agents/cards/follow-owner.js";
import { isCardLocked, withCardLock } from "../../../agents/session/card-lock.js";
import { getSessionContext } from "../../../agents/session/card-session.js";
import type { ProjectPass } from "../pass.js";
import { ACTIVE_SESSION_STATES, findRemedy } from "./find-remedy.js";
import { forgetSessions } from "./forget-sessions.js";
import { repairSession, signsOf } from "./repair-session.js";

/**
 * Up to this number, cards are read one by one instead of with the whole board. A shared board can have thousands, and
 * this runs every few seconds.
 */
const FEW = 10;

/** Makes a project's sessions and cards match the agents that are really running. */
export async function reconcileSessions(
  { ctx, project, signal, aside }: ProjectPass,
  { all, isWaiting }: { all: boolean; isWaiting?: boolean },
): Promise<void> {
  const { slug, cloudSynced = false } = project;
  const sessions = await ctx.getSessionManager(slug);
  const isDue = ({ state }: Readonly<SessionRecord>) =>
    // Sessions in Review on a shared board have their own, slower step. Otherwise the whole board would be read from
    // the team cloud every few seconds.
    ACTIVE_SESSION_STATES.includes(state) && (isWaiting ?? false) === (cloudSynced && state === "review");
  const records = Object.values(await sessions.list()).filter((record) => all || isDue(record));
  if (records.length === 0) return;
  const findCard = await cardFinder(ctx, slug, records.length);
  const outdated: string[] = [];
  for (const record of records) {
    const { taskId } = record;
    if (signal.aborted) return;
    // Skip cards that are being started or completed, because their session and their column may not match yet.
    if (isCardLocked(taskId)) continue;
    const card = await findCard(taskId);
    if (card) await ctx.timeAutoLog.cardSeen(slug, card);
    if (card && mayHaveOpenTime(record, card)) {
      ctx.timeAutoLog.cardFoundDone(slug, await ctx.getBoardManager(slug), taskId);
    }
    const task =
      card &&
      findOwnerTask(ctx, slug, card, {
        takenAs: record.takenAs,
        toldOfOther: record.toldOfOther,
        folder: record.workspacePath,
        isAgentThere: ctx.terminalManager.isAlive(taskId),
        noteTold: (name) => sessions.setToldOfOther(taskId, name),
      });
    if (task) aside(`owner of ${taskId}`, task);
    const remedy = await findRemedy(record, card, signsOf(ctx, record));
    // Look for interrupted agents only in full passes. Their sessions can wait for the user for weeks, and each check
    // starts a program.
    if (!remedy || (remedy.kind === "look-again" && !all)) continue;
    if (remedy.kind === "forget") {
      outdated.push(taskId);
      continue;
    }
    const context = await getSessionContext(ctx, slug, project, taskId);
    // Do this in the background, because completing a card takes minutes and an agent may take a while to end.
    aside(taskId, () => withCardLock(taskId, () => repairSession(ctx, context, signal)));
  }
  if (outdated.length > 0) aside(`outdated ${slug}`, () => forgetSessions(ctx, slug, outdated, signal));
}

const DONE_LATELY_MS = 7 * 24 * 60 * 60_000;

/**
 * Whether this machine may have hours of the card that aren't logged. If a colleague has moved the card to Done, their
 * machine doesn't know about these hours.
 */
function mayHaveOpenTime({ state }: Readonly<SessionRecord>, card: Readonly<Card>): boolean {
  const isLately = Date.now() - Date.parse(card.updatedAt) < DONE_LATELY_MS;
  return card.columnId === DONE_COLUMN && state !== "completed" && isLately;
}

async function cardFinder(
  { getBoardManager }: ProjectPass["ctx"],
  slug: string,
  count: number,
): Promise<(id: string) => Promise<Readonly<Card> | null>> {
  const board = await getBoardManager(slug);
  if (count <= FEW) return (id) => board.getCard(id);
  const cards = new Map((await board.getCards()).map((card) => [card.id, card]));
  return async (id) => cards.get(id) ?? null;
}
