import { cloudRead } from "../../kit/rpc.js";

const TRY_AGAIN_MS = 15_000;

/** Asks again by itself after a failure: a short silence must not leave a screen without an answer. */
export const untilAnswered = {
  ...cloudRead,
  refetchInterval: ({ state }: { state: { status: string } }) =>
    state.status === "error" ? TRY_AGAIN_MS : false,
} as const;
