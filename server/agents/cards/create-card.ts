import type { Card } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { inBackground } from "../../lib/in-background.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { logFailure } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { wait } from "../../lib/wait.js";
import type { BoardStore, ProjectBoard } from "../../store/board/board-store.js";
import { findMade } from "../../store/board/draw-card-id.js";
import { wholeBoard } from "../../store/board/whole-board.js";
import { getAgentDescriptor, isRegisteredAgent } from "../agent/agent-registry.js";
import type { AgentsContext } from "../context.js";
import { slugOf } from "../session/card-session.js";
import { reportColumnChange } from "../session/report-column-change.js";
import { type CardOrigin, rulesOf } from "./card-origins.js";
import { chooseBase } from "./choose-base.js";

/** All that a card is to have. What is left open follows from its origin. */
export type NewCard = Partial<Card> & Pick<Card, "title" | "prompt">;

export interface CardRequest {
  /** The project's slug or id. */
  slug: string;
  origin: CardOrigin;
  card: NewCard;
  /** Names what the card is made for, where it may be asked for again: after a lost answer, or by another machine. */
  wish?: string;
  /**
   * Makes what belongs to the card and needs its id, and may give the card as it is then. Without that there is no
   * card: when it fails, the card goes again.
   */
  complete?(card: Readonly<Card>): Promise<Readonly<Card> | undefined>;
}

export type CardMakerContext = Pick<AgentsContext, "config" | "registry" | "getBoardManager" | "teamwork">;

/** The one way to a new card. It is there whole or not at all. */
export async function createCard(
  ctx: CardMakerContext,
  { slug: key, origin, card, wish, complete }: CardRequest,
): Promise<Readonly<Card>> {
  const { asks, column } = rulesOf(origin);
  const slug = await slugOf(ctx, key);
  const project = await ctx.registry.get(slug).catch(() => null);
  const board = wholeBoard(await ctx.getBoardManager(slug));
  // The board of a project that isn't there says so when it is to take the card.
  const usualColumn = () => (project ? columnForNewCard(board, column) : BACKLOG_COLUMN);
  const input = {
    ...card,
    ...usualAgent(ctx, origin, card),
    columnId: card.columnId ?? (await usualColumn()),
    isolation: card.isolation ?? ("worktree" as const),
    baseRef: card.baseRef?.trim() || (await chooseBase(ctx, project, origin)),
    dangerouslySkipPermissions: card.dangerouslySkipPermissions ?? !asks,
  };
  // An earlier press may have made it, and somebody have worked on it since.
  const known = complete && wish !== undefined ? findMade(await board.getCards(), input, wish) : undefined;
  const made = await board.createCard(input, wish);
  const isNew = made.id !== known?.id;
  const whole = complete ? await completed(board, made, complete, isNew) : made;
  return project ? withTeamworkTask(ctx, { slug, project, origin, card: whole }) : whole;
}

/** From which branch a card begins whose maker has named none. */
export async function baseOfNewCard(
  ctx: Pick<AgentsContext, "registry" | "config">,
  slug: string,
  origin: CardOrigin,
): Promise<string> {
  return chooseBase(ctx, await ctx.registry.get(slug).catch(() => null), origin);
}

/** Claude is the one that a card without an agent runs on, and a model that was chosen without an agent is Claude's. */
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

/** The backlog, by its id or by its title; a board without one has its first column for new cards. */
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

/** Whoever has made the card waits for it to appear. */
const TASK_LIMIT_MS = 2_500;

/** One after another: a batch would use up what the service takes in a minute. */
const laterTasks = new KeyedQueue();

interface Made {
  slug: string;
  project: Readonly<ProjectMeta>;
  origin: CardOrigin;
  card: Readonly<Card>;
}

/** The card is there by now: a failure here must not make anybody create it again. */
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
    // Whoever moved the card meanwhile found no task that could follow.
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
