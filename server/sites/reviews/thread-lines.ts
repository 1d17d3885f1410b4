/*
 * Turns review comments into indented prompt lines. Each comment becomes a heading with author and
 * position, its quoted body, an optional line for files and an empty line as separator.
 */
import { quoteLines } from "../../../common/outside/quote.js";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { authorInPrompt, pageInPrompt, positionInPrompt } from "../../../common/reviews/prompt-text.js";
import { filesLine } from "../../agents/session/context-files/review-files.js";

export type Thread = readonly ReviewComment[];

/** Returns a thread as lines for a prompt, with authors, positions, quoted texts and files. */
export function threadLines(thread: Thread, indent: string, { withPage = false } = {}): string[] {
  // The first comment is labelled as the comment and the others as replies, so the thread must
  // arrive with its opening comment first.
  return thread.flatMap((comment, index) => {
    const { author_name, author_kind, page_url, body, files = [] } = comment;
    // Empty parts are dropped, so the heading gets no double spaces.
    const position = [withPage ? pageInPrompt(page_url) : "", commentLocationText(comment)].filter(Boolean);
    const author = authorInPrompt(author_name, author_kind);
    const list = filesLine(files);
    return [
      `${indent}${index === 0 ? "Comment" : "Reply"} — ${[author, ...position].join(" ")}:`,
      ...quoteLines(body, indent),
      ...(list ? [indent + list] : []),
      "",
    ];
  });
}

/** Returns several threads as lines for a prompt, each with its number and page. */
export function numberedThreads(threads: readonly Thread[]): string[] {
  // The page stands beside the number, taken from the first comment, so threadLines is called
  // without it.
  return threads.flatMap((thread, index) => [
    [`${index + 1}.`, pageInPrompt(thread[0]?.page_url)].filter(Boolean).join(" "),
    ...threadLines(thread, "   "),
  ]);
}

export function commentLocationText(comment: ReviewComment): string {
  const { loc_element_text: elementText, loc_selector: selector, loc_x: x, loc_y: y } = comment;
  return positionInPrompt({ elementText, selector, x, y });
}
