import type { AgentsContext } from "../../agents/context.js";
import { RpcError } from "../../lib/rpc-error.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../store/cloud/feature-gates.js";

/** What a new design needs: its project, a folder that is its alone, and the words for its agent. */
export function createNewDesignServices(_context: () => AgentsContext) {
  const notSetUp = async (): Promise<never> => {
    throw new RpcError("PRECONDITION_FAILED", ORG_NOT_SET_UP_MESSAGE);
  };
  return { ensureProject: notSetUp, withOutputSlug: notSetUp, sessionPrompt: notSetUp };
}
