import type { AgentsContext } from "../agents/context.js";
import type { CoworkerStore } from "../store/cowork/coworker-store.js";

/** The server context for client websites. WordPress deploys are stored as items in Cowork's store. */
export interface SitesContext extends AgentsContext {
  getCoworkerStore(): Promise<CoworkerStore>;
}
