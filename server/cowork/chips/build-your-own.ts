/*
 * Answers for chip building on a server that can't run chips: the check returns false, and the
 * four actions reject with the same error.
 */
import type { DraftState } from "../../../common/cowork/build-your-own.js";
import { RpcError } from "../../lib/rpc-error.js";

/**
 * A function, so that each refusal is a new error with its own stack trace.
 */
const refusal = () =>
  new RpcError("PRECONDITION_FAILED", "This server can't run chips yet. Update it first.");

/** Whether a session can become something that others run again. */
export async function canTurnIntoSkill(): Promise<boolean> {
  return false;
}

export async function startBuildYourOwn(): Promise<{ slug: string; cardId: string; itemId: string }> {
  throw refusal();
}

export async function draftPackage(): Promise<DraftState> {
  throw refusal();
}

export async function testDraftChip(): Promise<{ itemId: string }> {
  throw refusal();
}

export async function submitDraftChip(): Promise<{ chipId: string }> {
  throw refusal();
}
