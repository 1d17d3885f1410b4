const RETRY_MS = 5_000;

/** For a list that is only read once. Repeats the request until it succeeds. */
export const untilRead = {
  refetchInterval: ({ state }: { state: { status: string } }) =>
    state.status === "error" ? RETRY_MS : (false as const),
};
