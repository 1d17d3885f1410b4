import { quoteRule } from "../outside/quote.js";
import { outsideLine } from "../outside/words.js";
import type { Card } from "../records/board.js";
import { cutText } from "../truncate-text.js";
import { plainSelector } from "./selector.js";
import { TEAM_MARK, withoutTeamMark } from "./team-mark.js";

/**
 * Puts the words of clients into prompts. Each part is cleaned, so that nobody takes it for the prompt's own words or
 * for a colleague's.
 */

const NAME_CHARACTERS = 80;
const PATH_CHARACTERS = 300;

/** Comes before the comments in a prompt, and explains the quotes that `quoteLines` returns. */
export const QUOTE_RULE = quoteRule("in the review", "the pages");

export function nameInPrompt(name: string): string {
  return cutText(outsideLine(name), NAME_CHARACTERS).trim();
}

/**
 * Characters that are removed from a client's name: brackets, because the name could imitate the mark of a team member
 * with them, and colons, because one follows the name.
 */
const NOT_IN_NAMES = /[\p{Ps}\p{Pe}:：]/gu;

export function authorInPrompt(name: string, kind: "client" | "team"): string {
  const author = nameInPrompt(withoutTeamMark(name).replace(NOT_IN_NAMES, " ")) || "Somebody";
  return kind === "team" ? author + TEAM_MARK : author;
}

interface PinnedPosition {
  elementText?: string;
  selector?: string;
  x?: number;
  y?: number;
}

/** Describes where on its page a comment is pinned. Empty if it isn't pinned. */
export function positionInPrompt({ elementText, selector, x, y }: PinnedPosition): string {
  const text = cutText(outsideLine((elementText ?? "").replaceAll('"', "'")), NAME_CHARACTERS);
  if (text) return `on "${text}"`;
  const path = outsideLine(plainSelector(selector)).replaceAll("`", "'");
  // Don't shorten a long selector, because it would match another element.
  if (path && path.length <= PATH_CHARACTERS) return `on \`${path}\``;
  if (typeof x !== "number" || typeof y !== "number") return "";
  return `near (${Math.round(x * 100)}%, ${Math.round(y * 100)}%)`;
}

/** Returns the path of a page's address in square brackets. Empty without a page. */
export function pageInPrompt(pageUrl: string | undefined): string {
  const address = addressInPrompt(pageUrl);
  if (!address) return "";
  const path = address.replace(/^https?:\/\/[^/?#]*/i, "") || "/";
  return `[${path.replaceAll("[", "%5B").replaceAll("]", "%5D")}]`;
}

export function addressInPrompt(pageUrl: string | undefined): string {
  return cutText(outsideLine(pageUrl ?? "").replaceAll(" ", "%20"), PATH_CHARACTERS);
}

/** The start of the prompt for an agent that changes a design after a client's review. The version follows. */
export const REVIEWED = "A client reviewed v";

/** Returns the client's comments from the prompt of an agent that changes a design. Empty if there are none. */
export function commentsInPrompt(commentTexts: string): string {
  const [orders = "", ...comments] = commentTexts.split(QUOTE_RULE);
  return orders.includes(REVIEWED) ? comments.join(QUOTE_RULE).trim() : "";
}

/** The prompt for an agent that changes a design after a client's review. */
export function designRevisionPrompt(version: number | null, feedback: Card["prompt"]): string {
  return [
    `${REVIEWED}${version} of this design and requested the changes below.`,
    "Apply them to the design files in `output/`. Do not republish; the operator will review and publish.",
    "",
    feedback,
  ].join("\n");
}
