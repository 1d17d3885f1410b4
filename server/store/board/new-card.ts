import type { Card } from "../../../common/records/board.js";
import { asStored } from "../state-cache.js";
import type { CardInput } from "./board-store.js";

/** A card as both stores make it: what the input leaves open has its default. */
export function newCard(id: string, input: CardInput): Card {
  const now = new Date().toISOString();
  return asStored<Card>({
    id,
    title: input.title,
    prompt: input.prompt,
    originalPrompt: input.prompt,
    columnId: input.columnId,
    isolation: input.isolation,
    baseRef: input.baseRef,
    autoReview: input.autoReview ?? true,
    autoCommit: input.autoCommit ?? false,
    autoComplete: input.autoComplete,
    dangerouslySkipPermissions: input.dangerouslySkipPermissions ?? false,
    effort: input.effort ?? "high",
    model: input.model,
    agent: input.agent,
    skills: input.skills ?? [],
    tools: input.tools,
    addDirs: input.addDirs,
    chipId: input.chipId,
    repos: input.repos?.length ? input.repos : undefined,
    repoBaseRefs: Object.keys(input.repoBaseRefs ?? {}).length ? input.repoBaseRefs : undefined,
    preCommands: input.preCommands ?? [],
    mcps: input.mcps ?? [],
    assignee: input.assignee,
    primaryAssigneeUserId: input.primaryAssigneeUserId,
    primaryAssigneeName: input.primaryAssigneeName,
    primaryAssigneeSub: input.primaryAssigneeSub,
    tags: input.tags ?? [],
    notes: "",
    teamworkTicketId: input.teamworkTicketId,
    teamworkTicketTitle: input.teamworkTicketTitle,
    sourceEmail: input.sourceEmail,
    linkedTask: input.linkedTask,
    inProgressSince: null,
    totalTimeMs: 0,
    createdAt: now,
    updatedAt: now,
    trashedAt: null,
  });
}
