import type { Card } from "../../../common/records/board.js";
import { TRASH_COLUMN } from "../../../common/records/columns.js";
import type { DeployedSite } from "../../../common/records/deployed-site.js";
import { threadNotes } from "../../../common/reviews/card-request.js";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { liveSiteIdOf } from "../../../common/reviews/live-site.js";
import { addressInPrompt } from "../../../common/reviews/prompt-text.js";
import { threadComments } from "../../../common/reviews/threads.js";
import { createCard } from "../../agents/cards/create-card.js";
import { KeyedQueue } from "../../lib/keyed-queue.js";
import { RpcError } from "../../lib/rpc-error.js";
import type { ProjectBoard } from "../../store/board/board-store.js";
import { orgReviewBaseUrl } from "../../store/cloud/feature-gates.js";
import type { SitesContext } from "../context.js";
import { ensureDesignDnaProject } from "../designs/design-project.js";
import { deployedSiteForHost } from "../registry/site-for-host.js";
import { createSiteUpdateCard } from "../updates/create-update-card.js";
import { siteUpdatePrompt } from "../updates/update-prompt.js";
import { type CardText, feedbackThreadsCardText, siteChangeCardText } from "./card-texts.js";
import { type Conversion, openConversion } from "./conversion.js";
import { designCardSettings } from "./design-card-settings.js";
import { findFeedbackCard, type ReviewThreads, threadsKey, trashIncompleteCards } from "./find-card.js";
import { publishedPages } from "./published-design.js";
import { reviewSiteLink } from "./review-sites.js";
import type { Thread } from "./thread-lines.js";

export interface FeedbackCard {
  cardId: string;
  slug: string;
  /** Whether the card existed before. */
  deduped: boolean;
}

interface Work {
  text: CardText;
  /** The live site whose pages the card gets; null if there is none. */
  site: DeployedSite | null;
}

/** Requests for the same card wait for each other. The key is its board and threads. */
const conversions = new KeyedQueue();
/**
 * Cards with the same title are created one after another. Otherwise one that has no notes yet would look like an
 * incomplete card.
 */
const titles = new KeyedQueue();
/**
 * The ids of the cards that this server has created, by board and threads. Needed because a list of cards that was read
 * earlier lacks them.
 */
const made = new Map<string, string>();

export function forgetFeedbackCards(): void {
  made.clear();
}

/** Returns the card for these threads. Creates it if there is none. */
export async function threadsToCard(
  ctx: SitesContext,
  asked: ReviewThreads,
  conversion: Conversion = openConversion(ctx),
): Promise<FeedbackCard & { threadCount: number }> {
  const comments = await conversion.comments(asked);
  // Put the threads into the order of the review, whatever order they were chosen in, because the card is recognized by
  // its text.
  const positionOf = (threadId: string) => comments.findIndex(({ id }) => id === threadId);
  const ordered = [...asked.threadIds].sort((a, b) => positionOf(a) - positionOf(b));
  const found = new Map(ordered.map((id): [string, ReviewComment[]] => [id, threadComments(comments, [id])]));
  const threadIds = [...found.keys()].filter((id) => found.get(id)?.length);
  if (threadIds.length === 0) throw new RpcError("NOT_FOUND", "Review thread(s) not found.");
  const threads = { ...asked, threadIds };
  const { text, site } = await describeWork(ctx, threads, [...found.values()], conversion);
  const slug = site
    ? await ensureDesignDnaProject(ctx.registry)
    : await ctx.registry.resolveSlug(asked.projectSlug);
  if (!slug) {
    const sentence = `Join the project ${asked.projectSlug} from All Projects to make tasks from its requests.`;
    throw new RpcError("PRECONDITION_FAILED", sentence);
  }

  const key = `${slug} ${threadsKey(threadIds)}`;
  const make = async () => {
    const cards = await conversion.cards(slug);
    const board = await ctx.getBoardManager(slug);
    const known =
      (await stillThere(board, made.get(key))) ?? (await findFeedbackCard(board, cards, { threads, text }));
    const result = { slug, threadCount: threadIds.length };
    if (known) return { ...result, cardId: known, deduped: true };
    if (site) await trashIncompleteCards(ctx, board, cards, text);
    const target = { board, cards, columnId: await conversion.column(board) };
    const cardId = site
      ? await addSiteCard(ctx, target, site, threads, text)
      : await addCard(ctx, target, threads, text);
    made.set(key, cardId);
    return { ...result, cardId, deduped: false };
  };
  return conversions.run(key, () => titles.run(`${slug} ${text.title}`, make));
}

async function stillThere(board: ProjectBoard, cardId: string | undefined): Promise<string | null> {
  const card = cardId ? await board.getCard(cardId) : null;
  return card && card.columnId !== TRASH_COLUMN ? card.id : null;
}

async function describeWork(
  ctx: SitesContext,
  { clientSlug, designCardId, version }: ReviewThreads,
  threads: readonly Thread[],
  conversion: Conversion,
): Promise<Work> {
  const base = orgReviewBaseUrl(ctx.config);
  const siteId = liveSiteIdOf(designCardId);
  if (siteId === null) {
    const reviewUrl = base && `${base}/${encodeURIComponent(clientSlug)}/v${version}`;
    return { text: feedbackThreadsCardText({ clientSlug, version, threads, reviewUrl }), site: null };
  }
  const reviewed = (await conversion.reviewSites())?.find(({ id }) => id === siteId);
  const host = reviewed?.target_host || hostOf(threads.flat()[0]) || siteId;
  const reviewUrl = base && reviewed?.enabled ? reviewSiteLink(base, reviewed.token) : undefined;
  return {
    text: siteChangeCardText({ site: { name: reviewed?.name || host, host }, threads, reviewUrl }),
    // Choose the site by the review's own host. The address in a comment comes from its sender, who could name another
    // client's website.
    site: reviewed?.target_host
      ? deployedSiteForHost(await conversion.deployedSites(), reviewed.target_host)
      : null,
  };
}

/**
 * Returns the host of the page that a comment is about. Its sender chooses the address and could write a sentence
 * instead of the host, so `addressInPrompt` cleans it first.
 */
function hostOf(comment: ReviewComment | undefined): string {
  return /^https?:\/\/([^/?#]*)/i.exec(addressInPrompt(comment?.page_url))?.[1] ?? "";
}

/** A board as it was read, and its column for clients' requests. */
interface TargetBoard {
  board: ProjectBoard;
  cards: readonly Readonly<Card>[];
  columnId: string;
}

async function addSiteCard(
  ctx: SitesContext,
  { board, columnId }: TargetBoard,
  site: DeployedSite,
  threads: ReviewThreads,
  { title, body }: CardText,
): Promise<string> {
  const { card } = await createSiteUpdateCard(ctx, board.slug, site, {
    title,
    prompt: (outputSlug) => siteUpdatePrompt(site, body, [], outputSlug),
    columnId,
    notes: threadNotes(threads),
    isFromClient: true,
  });
  return card.id;
}

async function addCard(
  ctx: SitesContext,
  { board, cards, columnId }: TargetBoard,
  threads: ReviewThreads,
  { title, body }: CardText,
): Promise<string> {
  const getCard = async (id: string) => cards.find((card) => card.id === id) ?? board.getCard(id);
  const { designCardId } = threads;
  const design = await getCard(designCardId).catch(() => undefined);
  const pages =
    design === null ? await publishedPages(ctx, board.slug, { design_card_id: designCardId }) : null;
  const { id } = await createCard(ctx, {
    slug: board.slug,
    origin: "comment",
    card: {
      columnId,
      title,
      prompt: body,
      notes: threadNotes(threads),
      autoReview: false,
      ...(pages ?? (await designCardSettings(designCardId, { getCard }))),
    },
  });
  return id;
}

export type ThreadToConvert = Omit<ReviewThreads, "threadIds"> & { threadId: string };

/** Creates one card for all threads of the same version of a design, or of the same live site. */
export async function convertThreads(
  ctx: SitesContext,
  { threads }: { threads: readonly ThreadToConvert[] },
): Promise<{ cards: FeedbackCard[]; groupCount: number }> {
  const groups = new Map<string, ReviewThreads & { threadIds: string[] }>();
  for (const { threadId, ...version } of threads) {
    const key = `${version.projectSlug}::${version.designCardId}::${version.version}`;
    const group = groups.get(key) ?? { ...version, threadIds: [] };
    groups.set(key, group);
    if (!group.threadIds.includes(threadId)) group.threadIds.push(threadId);
  }
  const conversion = openConversion(ctx);
  const cards: FeedbackCard[] = [];
  const list = [...groups.values()];
  for (const [index, group] of list.entries()) {
    const next = list[index + 1];
    // Start reading the comments of the next group while this group's card is being created. If that fails,
    // `threadsToCard` throws the error when it needs them.
    if (next) conversion.comments(next).catch(() => undefined);
    const { cardId, slug, deduped } = await threadsToCard(ctx, group, conversion);
    cards.push({ cardId, slug, deduped });
  }
  return { cards, groupCount: groups.size };
}
