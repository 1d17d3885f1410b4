const RETRY_MS = 5_000;

/** The options for a list that is only read once. If the request fails, repeats it until it succeeds. */
export const untilRead = {
  refetchInterval: ({ state }: { state: { status: string } }) =>
    state.status === "error" ? RETRY_MS : (false as const),
};
