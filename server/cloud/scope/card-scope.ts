import { scopeMatchSchema } from "../../../common/records/scope.js";
import type { ScopeServices } from "../../agents/context.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import type { CloudAccess } from "../../store/context.js";
import { ScopeClient } from "./scope-client.js";
import { changeScope } from "./scope-states.js";
import { scopeSummaryText } from "./scope-summary.js";
import {
  type CardWork,
  isSuggestionDismissed,
  keepCardWork,
  keptCardWork,
  suggestScope,
} from "./suggestions.js";

const SUMMARY_LIMIT_MS = 3_000;
const MAX_MATCHED_CHARACTERS = 2_000;
const MAX_TRACED_COMMITS = 50;
const LINKS_AT_ONCE = 5;

/**
 * Returns the scope that was agreed with the client as text, followed by a blank line. Empty if there is none, or no
 * answer in time.
 */
export const scopeSummary: ScopeServices["scopeSummary"] = async (slug, cloud) => {
  try {
    const { scope, status } = await new ScopeClient(cloud, slug).get(AbortSignal.timeout(SUMMARY_LIMIT_MS));
    return scope && status ? `${scopeSummaryText(scope.doc, status)}\n\n` : "";
  } catch {
    return "";
  }
};

/**
 * Asks the team cloud whether a card is within the scope, and stores the suggestion for the user to confirm. Does
 * nothing if the user has already decided. Never throws.
 */
export const matchCardToScope: ScopeServices["matchCardToScope"] = async ({
  slug,
  cardId,
  title,
  prompt,
  ...cloud
}) => {
  try {
    const { scope, links, flags } = await new ScopeClient(cloud, slug).get();
    if (!scope) return;
    if ([...links, ...flags].some(({ kind, ref }) => kind === "card" && ref === cardId)) return;
    if (await isSuggestionDismissed(slug, cardId)) return;
    const text = `${title}\n\n${prompt}`.slice(0, MAX_MATCHED_CHARACTERS);
    const answer = await changeScope(cloud, slug, (client) =>
      client.match({ text, kind: "card", ref: cardId, title, record: true }),
    );
    const match = scopeMatchSchema.safeParse(answer);
    if (!match.success) throw new Error("the match answer is not the shape this version reads");
    if (scope.matchMode !== "suggest") return;
    const { verdict, itemIds, exclusionId, reason } = match.data;
    const isWithin = (verdict === "in" || verdict === "partial") && itemIds.length > 0;
    const suggestion = isWithin
      ? { verdict, itemIds, exclusionId, reason, matchedAt: new Date().toISOString() }
      : null;
    await suggestScope(slug, cardId, suggestion);
  } catch (error) {
    logWarning("sow", `scope match skipped for card ${cardId}: ${errorMessage(error)}`);
  }
};

type Card = { slug: string; cardId: string } & CloudAccess;

/** Links the commits of a merged card to the card's scope items. Never throws. */
export const traceCommits: ScopeServices["traceCommits"] = ({ commits, ...card }) =>
  traceLinks(
    card,
    "commit trace",
    commits.slice(0, MAX_TRACED_COMMITS).map(({ sha, subject }) => ({
      kind: "commit",
      ref: sha,
      title: subject,
    })),
  );

/** Links the pull request that merged a card to the card's scope items. Never throws. */
export function tracePullRequest({ url, ...card }: Card & { url: string }): Promise<void> {
  return traceLinks(card, "pull request trace", [{ kind: "pr", ref: url, title: url, prState: "merged" }]);
}

/** Links the card's scope items to work that was merged before the user confirmed them. Never throws. */
export async function traceKeptWork(card: Card): Promise<void> {
  await traceLinks(card, "trace of earlier work", await keptCardWork(card.slug, card.cardId));
}

/**
 * Links work to each item that the card is linked to, unless that link exists. If the card has no item yet, stores the
 * work with the card's suggestion.
 */
async function traceLinks(
  { slug, cardId, ...cloud }: Card,
  what: string,
  work: readonly CardWork[],
): Promise<void> {
  if (work.length === 0) return;
  try {
    const { scope, links } = await new ScopeClient(cloud, slug).get();
    if (!scope) return;
    const itemIds = new Set(
      links.flatMap(({ kind, ref, itemId }) => (kind === "card" && ref === cardId ? [itemId] : [])),
    );
    if (itemIds.size === 0) {
      await keepCardWork(slug, cardId, work);
      return;
    }
    const known = new Set(links.map((link) => keyOf(link, link.itemId)));
    const wanted = [...itemIds].flatMap((itemId) =>
      work
        .filter((link) => !known.has(keyOf(link, itemId)))
        .map((link) => ({ ...link, itemId, source: "match" as const })),
    );
    if (wanted.length === 0) return;
    await changeScope(cloud, slug, async (client) => {
      for (let at = 0; at < wanted.length; at += LINKS_AT_ONCE)
        await Promise.all(wanted.slice(at, at + LINKS_AT_ONCE).map((link) => client.link(link)));
    });
  } catch (error) {
    logWarning("sow", `${what} skipped for card ${cardId}: ${errorMessage(error)}`);
  }
}

function keyOf(
  { kind, ref, prState }: Pick<CardWork, "kind" | "ref"> & { prState?: string | null },
  itemId: string,
) {
  return JSON.stringify([itemId, kind, ref, prState ?? null]);
}
