import { requireCloud } from "../../store/cloud/require-cloud.js";
import type { StoreContext } from "../../store/context.js";
import { askUsage } from "./ask-usage.js";

/** The team cloud's figures about one project. */
export interface ProjectStats {
  /** Doesn't count cards in the trash. */
  cards: { total: number; done: number; workedWithClaude: number };
  columns: { title: string; cards: number }[];
  time: { activeMs: number; cardInProgressMs: number };
  trackedSince: string | null;
  people: {
    name: string;
    tokenHash?: string;
    activeMs: number;
    cardsWorked: number;
    sessions: number;
    tokens: number;
    costUsd: number;
    doneCards: number;
  }[];
  /** The number of sessions whose agent doesn't report its costs. */
  unmeasuredSessions: number;
}

export async function projectStats(
  ctx: Pick<StoreContext, "getCloudConfig">,
  { slug }: { slug: string },
): Promise<ProjectStats> {
  const cloud = requireCloud(ctx);
  return askUsage(cloud, `/usage/project?slug=${encodeURIComponent(slug)}`);
}
