import type { StoreContext } from "../../store/context.js";

/** A run of Load the Brain that is under way. */
export interface BrainLoadRun {
  /** The slug of the client's brain. */
  client: string;
  /** Null while it starts. */
  runId: string | null;
}

export function activeRuns(): BrainLoadRun[] {
  return [];
}

/** Lets no new run start and resolves when those under way have stopped. */
export async function stopRuns(): Promise<void> {}

/** Starts runs when they are due, and gives the way to stop that. */
export function startScheduler(_ctx: StoreContext): () => void {
  return () => undefined;
}
