/*
 * Turns a client's review of a design into the title and body of a card. The reviewer's name, the
 * page addresses and the comments come from outside, so they pass through the shared prompt and
 * quote helpers before they are put into the text. Each annotation becomes a numbered request in
 * the body, in the order given.
 */
import { counted } from "../../../../common/counted.js";
import { quoteLines } from "../../../../common/outside/quote.js";
import {
  addressInPrompt,
  authorInPrompt,
  pageInPrompt,
  positionInPrompt,
  QUOTE_RULE,
} from "../../../../common/reviews/prompt-text.js";
import { filesLine, type ReviewFile } from "../../../agents/session/context-files/review-files.js";

/** A client's comment on one spot of a design. */
export interface Annotation {
  id?: string;
  comment: string;
  pageUrl: string;
  location: { elementText?: string; selector?: string; x: number; y: number };
  files?: Pick<ReviewFile, "id" | "name">[];
}

export interface FeedbackWords {
  designTitle: string;
  version: number | null;
  reviewerName: string;
  pageUrl: string;
  annotations: readonly Annotation[];
  screenshotUrl: string | null;
}

/** Returns the texts of a card for what a client wants changed. */
export function buildFeedbackCard(feedback: FeedbackWords): { title: string; body: string } {
  const { designTitle, version, reviewerName, pageUrl, annotations, screenshotUrl } = feedback;
  const count = annotations.length;
  const changes = counted(count, "change");
  const reviewer = authorInPrompt(reviewerName, "client");
  // `QUOTE_RULE` has to stay above the requests, so that it is read before the quoted comments it
  // applies to.
  const lines = [
    `Client review of ${designTitle} (v${version}).`,
    `Reviewer: ${reviewer}`,
    `Reviewed at: ${addressInPrompt(pageUrl)}`,
    "",
    ...(screenshotUrl ? [`Annotated screenshot: ${screenshotUrl}`, ""] : []),
    `${count} change requests:`,
    QUOTE_RULE,
    "",
    ...annotations.flatMap(requestLines),
  ];
  return {
    title: `${reviewer} submitted ${changes}: ${designTitle} v${version}`,
    body: lines.join("\n"),
  };
}

/**
 * Returns the lines of one request. The annotation at index 0 becomes "1.", followed by its page
 * and position, then the quoted comment.
 */
function requestLines({ pageUrl, location, comment, files = [] }: Annotation, index: number): string[] {
  const list = filesLine(files);
  // If the helper returns no page, "[/]" stands in for it, so that the position never follows an
  // empty space.
  const position = `${pageInPrompt(pageUrl) || "[/]"} ${positionInPrompt(location)}`;
  // The three spaces keep the comment and the files visually under their number. The line for
  // files is left out if there is nothing to list.
  return [`${index + 1}. ${position}:`, ...quoteLines(comment, "   "), ...(list ? [`   ${list}`] : [])];
}
