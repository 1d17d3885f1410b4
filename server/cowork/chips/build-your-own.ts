import { RpcError } from "../../lib/rpc-error.js";

/** Whether a session can become something that others run again. */
export async function canTurnIntoSkill(): Promise<boolean> {
  return false;
}

export async function startBuildYourOwn(): Promise<{ slug: string; cardId: string; itemId: string }> {
  throw new RpcError("PRECONDITION_FAILED", "This server can't run chips yet. Update it first.");
}
