import type { AgentsContext } from "../agents/context.js";
import type { CoworkerProjectStore } from "../store/cowork/coworker-project-store.js";
import type { CoworkerStore } from "../store/cowork/coworker-store.js";

/** What Cowork needs of the server. What it alone needs of its neighbours is a member here, handed in by the boot. */
export interface CoworkContext extends AgentsContext {
  getCoworkerStore(): Promise<CoworkerStore>;
  getCoworkerProjectStore(): Promise<CoworkerProjectStore>;
  /** Makes a Teamwork task for a card; null when Teamwork is not set up on this machine. */
  syncCardToTeamwork(card: MirroredCard): Promise<{ id: number; url: string } | null>;
}

export interface MirroredCard {
  workersUrl: string | null;
  slug: string;
  cardId: string;
  cardTitle: string;
  cardPrompt: string;
  tasklistId: number;
  assigneeUserIds?: number[];
  dueDays?: number;
  workflowId?: number;
  stageId?: number;
}
