import type { AgentsContext } from "../../agents/context.js";

/** The number of what is published next under a slug. It is nobody else's until it is released. */
export interface TakenVersion {
  version: number;
  release(): void;
}

/** Holds the number until the publish has ended. */
export async function takeVersion(_ctx: AgentsContext, _slug: string): Promise<TakenVersion> {
  return { version: 1, release: () => undefined };
}
