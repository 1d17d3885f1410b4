import type { Card } from "../../../common/records/board.js";
import { asStored } from "../state-cache.js";
import type { CardInput } from "./board-store.js";

/**
 * Creates the record of a new card, with defaults for missing fields. Boards on this machine and in the team cloud both
 * use this.
 */
export function newCard(id: string, input: CardInput): Card {
  const now = new Date().toISOString();
  return asStored<Card>({
    ...input,
    id,
    originalPrompt: input.originalPrompt ?? input.prompt,
    autoReview: input.autoReview ?? true,
    autoCommit: input.autoCommit ?? false,
    dangerouslySkipPermissions: input.dangerouslySkipPermissions ?? false,
    effort: input.effort ?? "high",
    skills: input.skills ?? [],
    repos: input.repos?.length ? input.repos : undefined,
    repoBaseRefs: Object.keys(input.repoBaseRefs ?? {}).length ? input.repoBaseRefs : undefined,
    preCommands: input.preCommands ?? [],
    mcps: input.mcps ?? [],
    tags: input.tags ?? [],
    notes: input.notes ?? "",
    inProgressSince: null,
    totalTimeMs: input.totalTimeMs ?? 0,
    createdAt: input.createdAt ?? now,
    updatedAt: now,
    trashedAt: input.trashedAt ?? null,
  });
}
