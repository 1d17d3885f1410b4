import type { Board, Card, Column, Dependency } from "../../../common/records/board.js";
import { errorMessage } from "../../lib/log.js";
import { isRefusal, isSilence } from "../cloud/cloud-error.js";
import type { CloudAccess } from "../context.js";
import { readStateFile } from "../json-file.js";
import { getProjectBoardPath } from "../paths.js";
import { mapInParallel } from "../trust/map-in-parallel.js";
import { boardFrom } from "./board-file.js";
import type { CardTexts } from "./board-store.js";
import { changesSince, differencesOf } from "./card-differences.js";
import { CloudBoardClient, type CloudBoardTimes } from "./cloud-board-client.js";
import { mergeColumns } from "./merge-columns.js";

export interface BoardPush {
  /** How many cards were to be sent. */
  cards: number;
  cardsCreated: number;
  cardsAlreadyThere: number;
  /**
   * What couldn't be sent to the cloud, each with the reason. If this isn't empty, the project has to keep its local
   * board.
   */
  failures: string[];
  /** Ids of cards that the team has deleted or moved to another project since. They were not sent. */
  deletedThere?: string[];
}

export interface EarlierBoard {
  /** The cards as this cloud last had them, by id. Updated when a card is sent. */
  cards: Map<string, Readonly<Card>>;
  /** The dependencies as this cloud last had them. If one is missing there now, the team has removed it. */
  dependencies: readonly Dependency[];
  /** Merges the texts of a card that both sides have changed since `began`. */
  mergeTexts(card: Readonly<Card>, there: Readonly<Card>, began: Readonly<Card>): Promise<CardTexts>;
}

interface PushOptions {
  /** Selects the cards to send. Defaults to all. */
  isWanted?: (card: Readonly<Card>) => boolean;
  /** Whether the team already uses the board in the cloud. If so, sends only the columns of the selected cards. */
  isInUse?: boolean;
  /** The board as this cloud last had it. Pass this if both sides may have changed the board since. */
  earlier?: EarlierBoard;
  times?: CloudBoardTimes;
}

type Attempt = (what: string, task: () => Promise<unknown>) => Promise<void>;

const CARDS_AT_ONCE = 8;

/**
 * Sends a project's local board to the team cloud, which must already have the project. The cloud keeps its own values
 * unless they were changed here later. Throws if the local board or the cloud's can't be read.
 */
export async function pushLocalBoard(
  slug: string,
  { workersUrl, apiToken }: CloudAccess,
  { isWanted = () => true, isInUse = false, earlier, times }: PushOptions = {},
): Promise<BoardPush> {
  const path = getProjectBoardPath(slug);
  const local = boardFrom((await readStateFile<Board>(path)).value, path);
  const cloud = new CloudBoardClient(slug, workersUrl, apiToken, times);
  const failures = new Map<string, string>();
  /** Notes a refusal and continues. If the cloud doesn't answer, throws, because the next request would fail too. */
  const attempt: Attempt = async (what, task) => {
    try {
      await task();
    } catch (error) {
      if (isSilence(error)) throw error;
      failures.set(what, isRefusal(error) ? `HTTP ${error.status}` : errorMessage(error));
    }
  };

  const before = await cardsOf(cloud);
  const own = new Set(local.cards.map(({ id }) => id));
  const isSharedAlready = isInUse || [...before.keys()].some((id) => !own.has(id));
  // Checks whether a card hasn't changed since the cloud last had it. If such a card is missing in the cloud now, the
  // team has deleted it.
  const isAsThere = ({ id, updatedAt }: Readonly<Card>) =>
    updatedAt !== "" && earlier?.cards.get(id)?.updatedAt === updatedAt;
  // If the cloud has no cards at all, don't count the card as deleted, because the board may be new or have lost its
  // cards.
  const isDeleted = (card: Readonly<Card>) => before.size > 0 && !before.has(card.id) && isAsThere(card);
  const deletedThere = local.cards.filter(isDeleted).map(({ id }) => id);
  const cards = local.cards.filter((card) => isWanted(card) && !isDeleted(card));
  const columns = local.columns.filter(({ id }) => !isInUse || cards.some(({ columnId }) => columnId === id));
  await pushColumns(cloud, columns, isSharedAlready, attempt);

  const isNew = ({ id }: Readonly<Card>) => !before.has(id);
  // Send the cards one after another, because the cloud keeps the order in which they arrive.
  for (const card of cards.filter(isNew)) await attempt(card.id, () => cloud.copyCard(card));
  // Only this list shows whether the cloud has a card, because some clouds refuse an existing card with status 500.
  const after = await cardsOf(cloud);
  await mapInParallel(cards, CARDS_AT_ONCE, async (card) => {
    const { id } = card;
    const there = after.get(id);
    if (there) {
      failures.delete(id);
      await attempt(id, async () => {
        const began = isNew(card) ? undefined : earlier?.cards.get(id);
        if (!earlier || !began) return completeCard(cloud, card, there, isNew(card));
        await sendChanges(cloud, card, began, earlier);
        earlier.cards.set(id, card);
      });
    } else if (!failures.has(id)) failures.set(id, "the cloud took it and does not list it");
  });

  const dependencies = await cloud.getDependencies();
  const isRemovedThere = ({ from, to }: Dependency) =>
    before.has(from) &&
    before.has(to) &&
    earlier?.dependencies.some((known) => known.from === from && known.to === to);
  const sent = new Set(cards.map(({ id }) => id));
  for (const pair of local.dependencies) {
    const { from, to } = pair;
    if (isRemovedThere(pair) || dependencies.some((known) => known.from === from && known.to === to))
      continue;
    // It is enough if one of the two cards was sent now, because the cloud may have had the other one before.
    if ((sent.has(from) || sent.has(to)) && after.has(from) && after.has(to)) {
      await attempt(`${from} before ${to}`, () => cloud.addDependency(from, to));
    }
  }
  const arrived = cards.filter(({ id }) => !failures.has(id));
  const cardsCreated = arrived.filter(isNew).length;
  return {
    cards: cards.length,
    cardsCreated,
    cardsAlreadyThere: arrived.length - cardsCreated,
    failures: [...failures].map(([what, reason]) => `${what}: ${reason}`),
    ...(deletedThere.length > 0 && { deletedThere }),
  };
}

/**
 * Sends the columns. If the team already uses the board in the cloud, keeps the titles and the order that it has there.
 */
async function pushColumns(
  cloud: CloudBoardClient,
  own: readonly Column[],
  isSharedAlready: boolean,
  attempt: Attempt,
): Promise<void> {
  const there = await cloud.getColumns();
  const wanted = isSharedAlready ? mergeColumns(there, own) : mergeColumns(own, there);
  const isInOrder = wanted.length === there.length && wanted.every(({ id }, at) => there[at]?.id === id);
  for (const column of wanted) {
    const { id, title, position } = column;
    const known = there.find((other) => other.id === id);
    if (!known) await attempt(`column ${id}`, () => cloud.copyColumn(column));
    else if (known.title !== title || (!isInOrder && known.position !== position)) {
      await attempt(`column ${id}`, () => cloud.changeColumn(id, { title, position }));
    }
  }
}

/**
 * Sends the fields that the cloud's card lacks, for example because an earlier attempt stopped after creating it, and
 * those that were changed here later.
 */
async function completeCard(
  cloud: CloudBoardClient,
  card: Readonly<Card>,
  listed: Readonly<Card>,
  isNew: boolean,
): Promise<void> {
  let changes = differencesOf(card, listed, isNew);
  // The cloud's lists leave out long texts, so read the whole card before replacing any of its fields.
  if (!isNew && Object.keys(changes).length > 0) {
    changes = differencesOf(card, (await cloud.getCard(card.id)) ?? listed, isNew);
  }
  if (Object.keys(changes).length > 0) await cloud.updateCard(card.id, changes);
}

/** Sends what was changed here and keeps what others have changed in the meantime. */
async function sendChanges(
  cloud: CloudBoardClient,
  card: Readonly<Card>,
  began: Readonly<Card>,
  { mergeTexts }: EarlierBoard,
): Promise<void> {
  if (Object.keys(changesSince(began, card, began)).length === 0) return;
  const there = await cloud.getCard(card.id);
  if (!there) return;
  const changes = { ...changesSince(began, card, there), ...(await mergeTexts(card, there, began)) };
  if (Object.keys(changes).length > 0) await cloud.updateCard(card.id, changes);
}

async function cardsOf(cloud: CloudBoardClient): Promise<Map<string, Card>> {
  return new Map((await cloud.getCards()).map((card) => [card.id, card]));
}
