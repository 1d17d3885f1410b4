import type { AgentsContext } from "../agents/context.js";
import type { CoworkerStore } from "../store/cowork/coworker-store.js";

/** What work on websites needs of the server. The requests for it stand among those of Cowork. */
export interface SitesContext extends AgentsContext {
  getCoworkerStore(): Promise<CoworkerStore>;
}
