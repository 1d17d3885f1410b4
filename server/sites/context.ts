import type { AgentsContext } from "../agents/context.js";
import type { CoworkerStore } from "../store/cowork/coworker-store.js";

/**
 * The server context for client websites. It includes Cowork's store, because WordPress deploys are stored there as
 * items.
 */
export interface SitesContext extends AgentsContext {
  getCoworkerStore(): Promise<CoworkerStore>;
}
