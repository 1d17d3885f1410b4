import type { AgentsContext } from "../agents/context.js";
import type { CoworkContext } from "../cowork/context.js";
import type { FocusContext } from "../focus/context.js";
import type { BlueprintStore } from "../lab/store/blueprint-store.js";

/**
 * Everything that procedures, routes and jobs reach the system through: one object for the whole process.
 * What is asked for with `get…()` is made on first use, and the same for everybody.
 */
export interface ServerContext extends FocusContext, Omit<CoworkContext, keyof AgentsContext> {
  getBlueprintStore(): Promise<BlueprintStore>;
}
