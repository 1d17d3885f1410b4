/*
 * Turns the stored values of a review comment into short texts for display. These are plain
 * functions without state, and each has a fallback text for values that are missing or unfamiliar.
 */
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { plainSelector } from "../../../common/reviews/selector.js";

export function reviewStatusLabel(status: string): string {
  // Every status other than "active" reads as resolved, including one that is added later.
  return status === "active" ? "Open" : "Resolved";
}

export function formatViewport(width: number | null | undefined, height: number | null | undefined): string {
  // A width or height of 0 counts as unknown, too.
  return width && height ? `${width} × ${height}` : "Unknown";
}

type ReviewLocation = Pick<ReviewComment, "loc_selector" | "loc_x" | "loc_y">;

/** Describes in a readable way where on the page a comment is pinned. */
export function describeReviewLocation({ loc_selector, loc_x, loc_y }: ReviewLocation): string {
  const pieces: string[] = [];
  const selector = plainSelector(loc_selector);
  if (selector) {
    // Only the last two steps are shown. "main > section:nth-of-type(2) > p:nth-of-type(1)" has
    // three, so it becomes "… section 2 › p".
    const parts = selector.split(/\s*>\s*/);
    pieces.push((parts.length > 2 ? "… " : "") + parts.slice(-2).map(elementName).join(" › "));
  }
  // Compares with undefined because 0 is a valid position at the left or top edge.
  if (loc_x !== undefined && loc_y !== undefined) {
    pieces.push(`x ${Math.round(loc_x * 100)}%, y ${Math.round(loc_y * 100)}%`);
  }
  return pieces.join(" · ") || "No location";
}

function elementName(part: string): string {
  return part.replace(/:nth-of-type\((\d+)\)$/, (_, position) => (position === "1" ? "" : ` ${position}`));
}
