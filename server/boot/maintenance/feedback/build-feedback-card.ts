import { filesLine, type ReviewFile } from "../../../agents/session/context-files/review-files.js";

/** A client's remark on one place of a design. */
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

/** The words of a card that asks for what a client wants changed. */
export function buildFeedbackCard(feedback: FeedbackWords): { title: string; body: string } {
  const { designTitle, version, reviewerName, pageUrl, annotations, screenshotUrl } = feedback;
  const count = annotations.length;
  const changes = `${count} ${count === 1 ? "change" : "changes"}`;
  const lines = [
    `Client review of ${designTitle} (v${version}).`,
    `Reviewer: ${reviewerName}`,
    `Reviewed at: ${pageUrl}`,
    "",
    ...(screenshotUrl ? [`Annotated screenshot: ${screenshotUrl}`, ""] : []),
    `${count} change requests:`,
    "",
    ...annotations.flatMap(requestLines),
  ];
  return {
    title: `${reviewerName} submitted ${changes}: ${designTitle} v${version}`,
    body: lines.join("\n"),
  };
}

function requestLines({ pageUrl, location, comment, files = [] }: Annotation, index: number): string[] {
  const path = pageUrl.replace(/^[^/]*:\/\/[^/]*/, "") || "/";
  const list = filesLine(files);
  return [`${index + 1}. [${path}] ${placeOf(location)}: ${comment}`, ...(list ? [`   ${list}`] : [])];
}

function placeOf({ elementText, selector, x, y }: Annotation["location"]): string {
  if (elementText) return `on "${elementText}"`;
  if (selector) return `on \`${selector}\``;
  return `near (${Math.round(x * 100)}%, ${Math.round(y * 100)}%)`;
}
