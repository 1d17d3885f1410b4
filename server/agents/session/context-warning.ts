import { join } from "node:path";
import { isPlainName } from "../../../common/plain-name.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { contextTokensOf } from "../conversation/context-tokens.js";
import { agentProjectDir } from "../conversation/find-conversation.js";

const WARN_TOKENS = 400_000;
/** How much larger the context must be for another warning after the user has dismissed one. */
const WARN_AGAIN_TOKENS = 200_000;

/** Returns a warning if a running agent's context is so large that every turn is expensive. Null otherwise. */
export async function contextWarning(
  record: Pick<SessionRecord, "claudeSessionId" | "workspacePath" | "contextDismissedAt">,
  isAlive: boolean,
): Promise<{ tokens: number } | null> {
  const { claudeSessionId, workspacePath, contextDismissedAt } = record;
  if (!isAlive || !isPlainName(claudeSessionId)) return null;
  const transcript = join(await agentProjectDir(workspacePath), `${claudeSessionId}.jsonl`);
  const tokens = await contextTokensOf(transcript);
  if (tokens === null || tokens < WARN_TOKENS) return null;
  const isDismissed = contextDismissedAt !== undefined && tokens < contextDismissedAt + WARN_AGAIN_TOKENS;
  return isDismissed ? null : { tokens };
}
