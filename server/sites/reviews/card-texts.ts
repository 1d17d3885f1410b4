/*
 * Builds the title and body of a board card from clients' review threads, either for a version of
 * a design or for a live site. The two functions that accept several threads drop the empty ones
 * first, then word the card for a single request if fewer than two remain and as a numbered list
 * otherwise. Client names, site names and page addresses pass through the prompt helpers before
 * they enter a sentence. The texts depend on the input alone, so findFeedbackCard can compare them
 * with the cards on a board.
 */
import { oneLine } from "../../../common/one-line.js";
import {
  addressInPrompt,
  nameInPrompt,
  pageInPrompt,
  QUOTE_RULE,
} from "../../../common/reviews/prompt-text.js";
import { cutText } from "../../../common/truncate-text.js";
import { numberedThreads, type Thread, threadLines } from "./thread-lines.js";

export interface CardText {
  title: string;
  /**
   * Serves as the prompt. findFeedbackCard searches for this exact text in cards without notes, so
   * a change of wording here also changes which of them it recognizes.
   */
  body: string;
}

interface DesignFeedback {
  clientSlug: string;
  version: number;
  reviewUrl?: string;
}

/** Returns the texts of a card for one thread of a design's review. */
export function feedbackCardText({
  clientSlug,
  version,
  comments,
  reviewUrl,
}: DesignFeedback & { comments: Thread }): CardText {
  const client = nameInPrompt(clientSlug);
  return {
    title: `Client feedback (${client} v${version}): ${snippetOf(comments, 60) || "review comment"}`,
    body: bodyOf([
      `A client left this on v${version} of the ${client} design. Apply it, then Resolve this card to close the client's thread.`,
      QUOTE_RULE,
      "",
      ...threadLines(comments, "", { withPage: true }),
      ...(reviewUrl ? [`Design / review: ${reviewUrl}`] : []),
    ]),
  };
}

export function feedbackThreadsCardText({
  threads,
  ...feedback
}: DesignFeedback & { threads: readonly Thread[] }): CardText {
  const filled = threads.filter(({ length }) => length > 0);
  // If every thread is empty, `first` becomes an empty thread, and the title ends in "review
  // comment".
  const [first = []] = filled;
  const count = filled.length;
  if (count < 2) return feedbackCardText({ ...feedback, comments: first });
  const { clientSlug, version, reviewUrl } = feedback;
  const client = nameInPrompt(clientSlug);
  return {
    title: `Client feedback (${client} v${version}): ${count} items${shortSnippet(first)}`,
    body: bodyOf([
      `A client left ${count} comments on v${version} of the ${client} design. Apply all of them, then Resolve this card to close every thread.`,
      QUOTE_RULE,
      "",
      ...numberedThreads(filled),
      ...(reviewUrl ? [`Design / review: ${reviewUrl}`] : []),
    ]),
  };
}

interface SiteChange {
  site: { name: string; host: string };
  threads: readonly Thread[];
  reviewUrl?: string;
}

/** Returns the texts of a card for changes to a live site. */
export function siteChangeCardText({ site, threads, reviewUrl }: SiteChange): CardText {
  const filled = threads.filter(({ length }) => length > 0);
  const [first = []] = filled;
  const count = filled.length;
  const [name, host] = [nameInPrompt(site.name), nameInPrompt(site.host)];
  const isNamed = name !== "" && name !== host;
  const label = isNamed ? `${name}, ${host}` : host;
  const phrase = isNamed ? `the ${name} live site (${host})` : `the live site ${host}`;
  const link = reviewUrl ? [`Live site review: ${reviewUrl}`] : [];
  if (count < 2) {
    const page = addressInPrompt(first[0]?.page_url);
    const path = pageInPrompt(first[0]?.page_url).slice(1, -1);
    return {
      title: `Site change (${label}${path}): ${snippetOf(first, 60) || "change request"}`,
      body: bodyOf([
        `A client asked for this change on ${phrase}${page && `, page ${page}`}. Make the change on the live site, then Resolve this card to close the client's request.`,
        QUOTE_RULE,
        "",
        ...threadLines(first, ""),
        ...link,
      ]),
    };
  }
  return {
    title: `Site changes (${label}): ${count} items${shortSnippet(first)}`,
    body: bodyOf([
      `A client asked for ${count} changes on ${phrase}. Make each change on the live site, then Resolve this card to close every request.`,
      QUOTE_RULE,
      "",
      ...numberedThreads(filled),
      ...link,
    ]),
  };
}

/**
 * Uses only the thread's first comment. An empty thread gives an empty string, which the callers'
 * fallbacks rely on.
 */
function snippetOf([comment]: Thread, length: number): string {
  return cutText(oneLine(comment?.body ?? ""), length);
}

function shortSnippet(thread: Thread): string {
  const snippet = snippetOf(thread, 50);
  // Without a snippet the title ends after the count, as in "2 items".
  return snippet && ` — ${snippet}…`;
}

const bodyOf = (lines: readonly string[]) => lines.join("\n").trimEnd();
