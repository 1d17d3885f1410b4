import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta, ProjectSlug } from "../../../common/records/project.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { inBackground } from "../../lib/in-background.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { wait } from "../../lib/wait.js";
import type { BoardStore, ProjectBoard } from "../../store/board/board-store.js";
import { findCreatedCard } from "../../store/board/draw-card-id.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import { getAgentDescriptor, isRegisteredAgent } from "../agent/agent-registry.js";
import type { AgentsContext } from "../context.js";
import { reportColumnChange } from "../session/report-column-change.js";
import { type CardOrigin, rulesOf } from "./card-origins.js";
import { chooseBase } from "./choose-base.js";

/** The fields of a new card. Missing ones get defaults that depend on the card's origin. */
export type NewCard = Partial<Card> & Pick<Card, "title" | "prompt">;

export interface CardRequest {
  slug: ProjectSlug;
  origin: CardOrigin;
  card: NewCard;
  /**
   * Identifies what the card is created for, so that a repeated request doesn't create it twice. Requests are repeated
   * after a lost response, or by another machine.
   */
  wish?: string;
  /**
   * Creates what belongs to the card and needs its id, and may return the changed card. If this fails, the new card is
   * deleted again.
   */
  complete?(card: Readonly<Card>): Promise<Readonly<Card> | undefined>;
}

export type CardMakerContext = Pick<AgentsContext, "config" | "registry" | "getBoardManager" | "teamwork">;

/** Creates a card, either completely or not at all. Use this for every new card. */
export async function createCard(
  ctx: CardMakerContext,
  { slug, origin, card, wish, complete }: CardRequest,
): Promise<Readonly<Card>> {
  const { asks, column } = rulesOf(origin);
  const project = await ctx.registry.get(slug).catch(() => null);
  const board = wholeBoard(await ctx.getBoardManager(slug));
  // If the project doesn't exist, any column will do, because adding the card then throws an error anyway.
  const usualColumn = () => (project ? columnForNewCard(board, column) : BACKLOG_COLUMN);
  const input = {
    ...card,
    ...usualAgent(ctx, origin, card),
    columnId: card.columnId ?? (await usualColumn()),
    isolation: card.isolation ?? ("worktree" as const),
    baseRef: card.baseRef?.trim() || (await chooseBase(ctx, project, origin)),
    dangerouslySkipPermissions: card.dangerouslySkipPermissions ?? !asks,
  };
  // An earlier request may have created the card, and somebody may have worked on it since. Then it must not be deleted
  // if `complete` fails.
  const known =
    complete && wish !== undefined ? findCreatedCard(await board.getCards(), input, wish) : undefined;
  const made = await board.createCard(input, wish);
  const isNew = made.id !== known?.id;
  const whole = complete ? await completed(board, made, complete, isNew) : made;
  return project ? withTeamworkTask(ctx, { slug, project, origin, card: whole }) : whole;
}

/** The base of a new card for which nobody chose one. */
export async function baseOfNewCard(
  ctx: Pick<AgentsContext, "registry" | "config">,
  slug: string,
  origin: CardOrigin,
): Promise<string> {
  return chooseBase(ctx, await ctx.registry.get(slug).catch(() => null), origin);
}

/**
 * Sets this machine's default agent if the card has none. Not needed for Claude, which runs all cards without an agent.
 * If a model or tools were chosen without an agent, they are Claude's.
 */
function usualAgent(
  { config }: Pick<CardMakerContext, "config">,
  origin: CardOrigin,
  { agent, model, tools }: NewCard,
): Pick<Card, "agent"> {
  const { defaultAgent } = config;
  const isOpen = !agent && !model && !tools && !rulesOf(origin).isClaudes;
  const isOther = isRegisteredAgent(defaultAgent) && getAgentDescriptor(defaultAgent).id !== "claude";
  return isOpen && isOther ? { agent: defaultAgent } : {};
}

async function completed(
  board: BoardStore,
  card: Readonly<Card>,
  complete: NonNullable<CardRequest["complete"]>,
  isNew: boolean,
): Promise<Readonly<Card>> {
  try {
    return (await complete(card)) ?? card;
  } catch (error) {
    if (!isNew) throw error;
    await board.deleteCard(card.id).catch((failure: unknown) => {
      logFailure("board", `${card.id} of ${board.slug} stays, though it is not complete`, failure);
    });
    throw error;
  }
}

/** The id of the column for new cards. A board without a backlog uses its first column. */
export async function columnForNewCard(
  board: Pick<ProjectBoard, "getColumns">,
  wanted: "backlog" | "first",
): Promise<string> {
  const columns = (await board.getColumns()).toSorted((a, b) => a.position - b.position);
  const backlog =
    columns.find(({ id }) => id === BACKLOG_COLUMN) ??
    columns.find(({ title }) => title.toLowerCase() === BACKLOG_COLUMN);
  const column = (wanted === "backlog" && backlog) || columns[0];
  if (!column) throw new RpcError("PRECONDITION_FAILED", "This board has no columns.");
  return column.id;
}

/**
 * How long the user waits for a new card because of its Teamwork task. After that, the task is created in the
 * background.
 */
const TASK_LIMIT_MS = 2_500;

/**
 * Creates these tasks one after another, because a batch would use up the number of requests that Teamwork allows per
 * minute.
 */
const laterTasks = new KeyedQueue();

interface Made {
  slug: string;
  project: Readonly<ProjectMeta>;
  origin: CardOrigin;
  card: Readonly<Card>;
}

/**
 * Creates the card's Teamwork task if the project wants that. A failure is only logged, because the card exists already
 * and the user would create it again.
 */
async function withTeamworkTask(
  ctx: CardMakerContext,
  { slug, project, origin, card }: Made,
): Promise<Readonly<Card>> {
  const { teamworkTask: when } = rulesOf(origin);
  const hasTask = teamworkTaskOf(card) !== undefined;
  const isWanted =
    project.teamworkProjectId && project.teamworkTasklistId && teamworkFlags(project).autoCreateTasks;
  if (when === null || hasTask || !isWanted) return card;
  const failure = `failed to mirror card ${card.id}`;
  const make = async (waitsForQuota: boolean) => {
    const made = await ctx.teamwork.createCardTask({ slug, project, card, waitsForQuota });
    return made?.card ?? card;
  };
  const makeLater = async (task: Promise<Readonly<Card>>) => {
    const now = await task;
    // If the card was moved before its task existed, move the task as well.
    if (now.columnId !== card.columnId) {
      await reportColumnChange(ctx, slug, { ...now, columnId: card.columnId }, now.columnId);
    }
  };
  if (when === "soon") {
    inBackground(
      "teamwork-sync",
      failure,
      laterTasks.run(slug, () => makeLater(make(true))),
    );
    return card;
  }
  const task = make(false);
  const inTime = await Promise.race([task, wait(TASK_LIMIT_MS, { unref: true })]).catch((error: unknown) => {
    logFailure("teamwork-sync", failure, error);
    return card;
  });
  if (inTime) return inTime;
  inBackground("teamwork-sync", failure, makeLater(task));
  return card;
}
