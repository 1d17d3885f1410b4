import type { FocusContext } from "../focus/context.js";
import type { BlueprintStore } from "../lab/store/blueprint-store.js";
import type { CoworkerProjectStore } from "../store/cowork/coworker-project-store.js";
import type { CoworkerStore } from "../store/cowork/coworker-store.js";

/**
 * Everything that procedures, routes and jobs reach the system through: one object for the whole process.
 * What is asked for with `get…()` is made on first use, and the same for everybody.
 */
export interface ServerContext extends FocusContext {
  getBlueprintStore(): Promise<BlueprintStore>;
  getCoworkerStore(): Promise<CoworkerStore>;
  getCoworkerProjectStore(): Promise<CoworkerProjectStore>;
}
