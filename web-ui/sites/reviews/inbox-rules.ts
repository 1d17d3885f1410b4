import type { ReviewComment } from "../../../common/reviews/comment.js";
import { isLiveSiteRequest, liveSiteIdOf } from "../../../common/reviews/live-site.js";
import { counted } from "../../kit/counted.js";

/** The names that users know sites and clients by. */
export interface RequestNames {
  /** The names of live sites by id. */
  sites: ReadonlyMap<string, string>;
  /** The names of clients by key. */
  clients: ReadonlyMap<string, string>;
}

export interface InboxFilter {
  status: "active" | "resolved" | "all";
  source: "all" | "site" | "design";
  /** A client's key, or empty for all. */
  client: string;
  /** A page's address, or empty for all. */
  page: string;
  search: string;
}

export const FIRST_FILTER: InboxFilter = {
  status: "active",
  source: "all",
  client: "",
  page: "",
  search: "",
};

export interface Choice {
  value: string;
  label: string;
}

const LIVE_SITE = "Live site";

export const clientKeyOf = ({ client_slug, project_slug }: ReviewComment) => client_slug || project_slug;

/** Returns the name of the site or client that a request is about. */
export function displayNameOf(comment: ReviewComment, { sites, clients }: RequestNames): string {
  const siteId = liveSiteIdOf(comment.design_card_id);
  if (siteId !== null) return sites.get(siteId) || LIVE_SITE;
  const client = clientKeyOf(comment);
  return clients.get(client) || client;
}

/** Returns where a request was made, and how many replies it has. */
export function originOf(comment: ReviewComment, displayName: string): string {
  const { version, loc_element_text: elementText, reply_count: replies = 0 } = comment;
  const isSite = isLiveSiteRequest(comment.design_card_id);
  const origin = isSite
    ? [displayName === LIVE_SITE ? "" : displayName, LIVE_SITE]
    : [displayName, `v${version}`];
  const answers = replies > 0 ? counted(replies, "reply", "replies") : "";
  // The quoted text comes last, because the line is cut off if it is too long.
  return [...origin, answers, elementText && `on "${elementText}"`].filter(Boolean).join(" · ");
}

export function pageLabelOf(pageUrl: string | undefined): string {
  if (!pageUrl) return "General";
  const path = URL.canParse(pageUrl) ? new URL(pageUrl).pathname : pageUrl.replace(/[?#].*$/s, "");
  const last = path.split("/").findLast(Boolean);
  return last ?? ((URL.canParse(pageUrl) && path) || "General");
}

export interface FilteredRequests {
  requests: ReviewComment[];
  clients: Choice[];
  pages: Choice[];
}

/** Returns the requests that match the filter, and the clients and pages that the filter can offer. */
export function filterRequests(
  all: readonly ReviewComment[],
  { source, client, page, search }: InboxFilter,
  names: RequestNames,
): FilteredRequests {
  const nameOf = (comment: ReviewComment) => displayNameOf(comment, names);
  const ofSource = all.filter(
    ({ design_card_id }) => source === "all" || isLiveSiteRequest(design_card_id) === (source === "site"),
  );
  const ofClient = ofSource.filter((comment) => !client || clientKeyOf(comment) === client);
  const ofPage = ofClient.filter(({ page_url }) => !page || page_url === page);
  const words = search.trim().toLowerCase();
  return {
    requests: ofPage.filter((comment) => {
      const { body, author_name, page_url = "" } = comment;
      const texts = [body, author_name, page_url, nameOf(comment), clientKeyOf(comment)];
      return words === "" || texts.some((text) => text.toLowerCase().includes(words));
    }),
    clients: choicesOf(ofSource, clientKeyOf, nameOf),
    pages: choicesOf(
      ofClient,
      ({ page_url = "" }) => page_url,
      (comment) => `${nameOf(comment)} · ${pageLabelOf(comment.page_url)}`,
    ),
  };
}

function choicesOf(
  comments: readonly ReviewComment[],
  keyOf: (comment: ReviewComment) => string,
  labelOf: (comment: ReviewComment) => string,
): Choice[] {
  const labels = new Map<string, string>();
  for (const comment of comments) {
    const value = keyOf(comment);
    if (value && !labels.has(value)) labels.set(value, labelOf(comment));
  }
  const choices = [...labels].map(([value, label]) => ({ value, label }));
  return choices.sort((a, b) => a.label.localeCompare(b.label));
}

export interface RequestGroup {
  key: string;
  title: string;
  pageLabel: string;
  pageUrl: string | undefined;
  requests: ReviewComment[];
}

/** Groups requests by client and page, in the order of the list. */
export function groupRequests(
  requests: readonly ReviewComment[],
  { client }: Pick<InboxFilter, "client">,
  names: RequestNames,
): RequestGroup[] {
  const groups = new Map<string, RequestGroup>();
  for (const request of requests) {
    const { page_url: pageUrl } = request;
    const key = `${clientKeyOf(request)} ${pageUrl ?? ""}`;
    const pageLabel = pageLabelOf(pageUrl);
    const title = client ? pageLabel : `${displayNameOf(request, names)} · ${pageLabel}`;
    const group = groups.get(key) ?? { key, title, pageLabel, pageUrl, requests: [] };
    group.requests.push(request);
    groups.set(key, group);
  }
  return [...groups.values()];
}

/**
 * Returns the groups up to the given number of requests, because a page with thousands of them would slow down each key
 * press.
 */
export function firstRequests(
  groups: readonly RequestGroup[],
  count: number,
): (RequestGroup & { drawn: number })[] {
  let left = count;
  return groups.flatMap((group) => {
    if (left <= 0) return [];
    const drawn = Math.min(left, group.requests.length);
    left -= drawn;
    return { ...group, drawn };
  });
}

/**
 * Returns the selection after the list was read again. Requests that are gone, or that a colleague has closed since,
 * are no longer selected.
 */
export function stillSelected(
  selected: ReadonlySet<string>,
  before: readonly ReviewComment[],
  now: readonly ReviewComment[],
): ReadonlySet<string> {
  const openBefore = new Set(before.filter(({ status }) => status === "active").map(({ id }) => id));
  const kept = now.filter(
    ({ id, status }) => selected.has(id) && !(status === "resolved" && openBefore.has(id)),
  );
  return kept.length === selected.size ? selected : new Set(kept.map(({ id }) => id));
}

export interface Summary {
  text: string;
  tone: "success" | "error";
}

const NAMED_FAILURES = 3;

export function closingSummary(
  closed: number,
  failures: readonly { id: string; sentence: string }[],
): Summary {
  const [first] = failures;
  if (!first) return { text: `Closed ${counted(closed, "comment")}.`, tone: "success" };
  if (closed === 0) return { text: `Could not close any of them: ${first.sentence}`, tone: "error" };
  const ids = failures.slice(0, NAMED_FAILURES).map(({ id }) => id);
  const named = ids.join(", ") + (failures.length > NAMED_FAILURES ? "…" : "");
  return {
    text: `Closed ${closed}, but ${failures.length} could not be closed (${named}). They are still open.`,
    tone: "error",
  };
}

export function mergingSummary(cards: readonly { deduped: boolean }[]): string {
  const known = cards.filter(({ deduped }) => deduped).length;
  const created = cards.length - known;
  const parts = [
    created > 0 ? `${counted(created, "task")} created` : "",
    known > 0 ? `${known} already existed` : "",
  ];
  return parts.filter(Boolean).join(" · ") || "Done";
}
