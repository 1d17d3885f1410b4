import type { RpcOutputs } from "../../kit/rpc.js";

export type ReviewComment = RpcOutputs["review"]["comments"][number];
export type ReviewFile = NonNullable<ReviewComment["files"]>[number];

const LIVE_SITE = "site:";
const KIB = 1024;

export function reviewStatusLabel(status: string): string {
  return status === "active" ? "Open" : "Resolved";
}

/** About a site that is online, and not about a design. */
export function isLiveSiteRequest({ design_card_id }: Pick<ReviewComment, "design_card_id">): boolean {
  return design_card_id.startsWith(LIVE_SITE);
}

export function liveSiteIdOf(comment: Pick<ReviewComment, "design_card_id">): string | null {
  return isLiveSiteRequest(comment) ? comment.design_card_id.slice(LIVE_SITE.length) : null;
}

export function formatViewport(width: number | null | undefined, height: number | null | undefined): string {
  return width && height ? `${width} × ${height}` : "Unknown";
}

export function formatFileSize(bytes: number): string {
  if (bytes < KIB) return `${bytes} B`;
  if (bytes < KIB * KIB) return `${Math.round(bytes / KIB)} KB`;
  return `${(bytes / KIB / KIB).toFixed(1)} MB`;
}

type ReviewLocation = Pick<ReviewComment, "loc_selector" | "loc_x" | "loc_y">;

/** Where on the page a comment is pinned, as a person would say it. */
export function describeReviewLocation({ loc_selector, loc_x, loc_y }: ReviewLocation): string {
  const pieces: string[] = [];
  // The editor's own mark may stand behind the selector.
  const selector = (loc_selector ?? "").replace(/\s*\/\*@.*?\*\/\s*$/s, "").trim();
  if (selector) {
    const parts = selector.split(/\s*>\s*/);
    pieces.push((parts.length > 2 ? "… " : "") + parts.slice(-2).map(elementName).join(" › "));
  }
  // The cloud may leave them out or send null.
  if (typeof loc_x === "number" && typeof loc_y === "number") {
    pieces.push(`x ${Math.round(loc_x * 100)}%, y ${Math.round(loc_y * 100)}%`);
  }
  return pieces.join(" · ") || "No location";
}

function elementName(part: string): string {
  return part.replace(/:nth-of-type\((\d+)\)$/, (_, position) => (position === "1" ? "" : ` ${position}`));
}
