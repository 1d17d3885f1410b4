import type { ScopeServices } from "../../agents/context.js";
import type { CloudAccess } from "../../store/context.js";

/** What was agreed with the client, in words and with a blank line after them; empty when there is nothing. */
export const scopeSummary: ScopeServices["scopeSummary"] = async () => "";

/** Asks the team cloud whether a card lies within the scope. Never fails. */
export const matchCardToScope: ScopeServices["matchCardToScope"] = async () => undefined;

/** Links the commits of a landed card to what it was to deliver. Never fails. */
export const traceCommits: ScopeServices["traceCommits"] = async () => undefined;

/** The same for the pull request through which a card landed. Never fails. */
export async function tracePullRequest(
  _trace: { slug: string; cardId: string; url: string } & CloudAccess,
): Promise<void> {}
