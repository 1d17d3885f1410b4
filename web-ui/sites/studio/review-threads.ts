import type { ReviewComment } from "../../../common/reviews/comment.js";

interface ThreadReply {
  id: string;
  authorName: string;
  authorKind: ReviewComment["author_kind"];
  body: string;
  createdAt: string;
}

/** A client's comment on a spot of a page, in the editor's format. */
export interface ReviewThread extends ThreadReply {
  status: ReviewComment["status"];
  pagePath: string;
  selector: string | null;
  anchor: { x: number; y: number } | null;
  elementText: string | undefined;
  x: number | undefined;
  y: number | undefined;
  replies: ThreadReply[];
}

/** Groups comments into threads. Threads and replies are sorted from old to new. */
export function reviewThreads(comments: readonly ReviewComment[], previewUrl: string | null): ReviewThread[] {
  const sorted = comments.toSorted((a, b) => compare(a.created_at, b.created_at));
  return sorted
    .filter((comment) => !comment.thread_root_id)
    .map((root) => ({
      ...replyOf(root),
      ...positionOf(root.loc_selector),
      status: root.status,
      pagePath: pagePath(root.page_url, previewUrl),
      elementText: root.loc_element_text,
      x: root.loc_x,
      y: root.loc_y,
      replies: sorted.filter((comment) => comment.thread_root_id === root.id).map(replyOf),
    }));
}

function compare(a: string, b: string): number {
  if (a === b) return 0;
  return a < b ? -1 : 1;
}

function replyOf({ id, author_name, author_kind, body, created_at }: ReviewComment): ThreadReply {
  return { id, authorName: author_name, authorKind: author_kind, body, createdAt: created_at };
}

/** Returns a page's path within the design: its address without the part for the version. */
export function pagePath(pageUrl: string | undefined, previewUrl: string | null): string {
  if (!pageUrl || !URL.canParse(pageUrl)) return "/";
  const base = previewUrl && URL.canParse(previewUrl) ? new URL(previewUrl).pathname.replace(/\/+$/, "") : "";
  const whole = new URL(pageUrl).pathname;
  const path = (base && whole.startsWith(base) ? whole.slice(base.length) : whole).replace(
    /\/index\.html$/,
    "/",
  );
  return path.startsWith("/") ? path : `/${path}`;
}

/** Matches a point within the element, which a CSS comment after the selector can contain. */
const ANCHOR = /\/\*\s*@\s*(-?\d+(?:\.\d+)?)\s*,\s*(-?\d+(?:\.\d+)?)\s*\*\/\s*$/;

export function positionOf(locSelector: string | undefined): Pick<ReviewThread, "selector" | "anchor"> {
  const text = locSelector ?? "";
  const found = ANCHOR.exec(text);
  return {
    selector: (found ? text.slice(0, found.index) : text).trim() || null,
    anchor: found && { x: Number(found[1]), y: Number(found[2]) },
  };
}
