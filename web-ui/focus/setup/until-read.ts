const RETRY_MS = 5_000;

/** For a list that is read once: as long as it can't be, it is asked for again. */
export const untilRead = {
  refetchInterval: ({ state }: { state: { status: string } }) =>
    state.status === "error" ? RETRY_MS : (false as const),
};
