import type { AgentsContext } from "../agents/context.js";
import type { CoworkContext } from "../cowork/context.js";
import type { FocusContext } from "../focus/context.js";
import type { BlueprintStore } from "../lab/store/blueprint-store.js";

/**
 * The object through which procedures, routes and jobs reach the system. The whole process shares it. What a `get…()`
 * method returns is created on first use, and is then the same for all callers.
 */
export interface ServerContext extends FocusContext, Omit<CoworkContext, keyof AgentsContext> {
  getBlueprintStore(): Promise<BlueprintStore>;
}
