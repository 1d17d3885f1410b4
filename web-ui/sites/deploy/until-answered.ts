import { cloudRead } from "../../kit/rpc.js";

const TRY_AGAIN_MS = 15_000;

/** Query options that repeat a failed request. Otherwise a short failure would leave the screen without data. */
export const untilAnswered = {
  ...cloudRead,
  refetchInterval: ({ state }: { state: { status: string } }) =>
    state.status === "error" ? TRY_AGAIN_MS : false,
} as const;
