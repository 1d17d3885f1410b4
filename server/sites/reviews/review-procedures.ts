import { RpcError } from "../../lib/rpc-error.js";
import { requireCloudConnection } from "../../store/cloud/cloud-api.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../store/cloud/feature-gates.js";
import type { StoreContext } from "../../store/context.js";

/** What a client or a member wrote on a published design or a live site. */
export interface ReviewComment {
  id: string;
  /** Null for the first comment of a thread. */
  thread_root_id: string | null;
  project_slug: string;
  client_slug: string;
  /** The card that made the design; "site:" and an id for a live site. */
  design_card_id: string;
  version: number;
  status: "active" | "resolved";
  author_kind: "client" | "team";
  author_name: string;
  author_email?: string;
  body: string;
  page_url?: string;
  loc_selector?: string;
  loc_element_text?: string;
  /** Fractions of the page's width and height. */
  loc_x?: number;
  loc_y?: number;
  viewport_w?: number;
  viewport_h?: number;
  created_at: string;
  files?: { id: string; name: string; bytes: number }[];
}

/** The link under which a client reviews a live site. */
export interface ReviewSite {
  id: string;
  name: string;
  /** 0 while the link is off. */
  enabled: 0 | 1;
  target_host: string;
  project_slug: string;
  start_url: string;
  open_count: number;
  resolved_count: number;
  link: string;
}

export async function listReviewSites(): Promise<{ enabled: boolean; sites: ReviewSite[] }> {
  return { enabled: false, sites: [] };
}

export async function listReviewComments(): Promise<ReviewComment[]> {
  return [];
}

/** Answers everything that would change a review. */
export async function refuseReviewChange(ctx: Pick<StoreContext, "getCloudConfig">): Promise<never> {
  requireCloudConnection(ctx);
  throw new RpcError("PRECONDITION_FAILED", ORG_NOT_SET_UP_MESSAGE);
}

/** Starts a session that works the comments of some threads into their design. */
export async function applyThreads({
  designCardId,
}: {
  designCardId: string;
}): Promise<{ designCardId: string; threadCount: number; revisionPrompt: string }> {
  throw new RpcError(
    "BAD_REQUEST",
    designCardId.startsWith("site:")
      ? "A live site request has no design to revise. Convert it to a task instead."
      : "No review comments found for the selected threads.",
  );
}
