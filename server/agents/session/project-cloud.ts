import type { ProjectMeta } from "../../../common/records/project.js";
import { entryExists } from "../../lib/file-there.js";
import { log, logFailure, logWarning } from "../../lib/log.js";
import type { CloudAccess } from "../../store/context.js";
import type { AgentsContext, BrainSyncResult } from "../context.js";
import type { CardSession, SessionContext } from "./card-session.js";

/** Returns the team cloud for a project whose memory and scope are stored there. Null for other projects. */
export function projectCloud(
  ctx: Pick<AgentsContext, "getCloudConfig">,
  project: Pick<ProjectMeta, "cloudSynced">,
): CloudAccess | null {
  return project.cloudSynced ? ctx.getCloudConfig() : null;
}

/** What the team knows of a project: its core memory, and what was agreed with the client. */
export interface TeamKnowledge {
  memory: string;
  scope: string;
}

const MEMORY_LIMIT_MS = 2_500;
const SCOPE_LIMIT_MS = 3_000;

/**
 * Fetches what the team knows of a project. Call this early, because the answers may take a while. A text is empty if
 * there is none, or if it doesn't arrive in time.
 */
export async function fetchTeamKnowledge(
  ctx: AgentsContext,
  { slug, project }: Pick<CardSession, "slug" | "project">,
  { withScope }: { withScope: boolean },
): Promise<TeamKnowledge> {
  const cloud = projectCloud(ctx, project);
  const ask = async (source: (slug: string, cloud: CloudAccess) => Promise<string>, limitMs: number) =>
    cloud ? textWithin(source(slug, cloud), limitMs) : "";
  const [memory, scope] = await Promise.all([
    ask(ctx.brain.coreMemory, MEMORY_LIMIT_MS),
    withScope ? ask(ctx.scope.scopeSummary, SCOPE_LIMIT_MS) : "",
  ]);
  return { memory, scope };
}

async function textWithin(text: Promise<string>, limitMs: number): Promise<string> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<string>((resolve) => {
    timer = setTimeout(resolve, limitMs, "");
  });
  return Promise.race([text.catch(() => ""), limit]).finally(() => clearTimeout(timer));
}

/** Updates the team's memory in a workspace before the agent reads it. Never throws. */
export function syncBrainAtStart(
  ctx: AgentsContext,
  session: SessionContext,
  workspace: string,
): Promise<void> {
  return syncAndWait(ctx, session, workspace, "start");
}

/** Syncs what a card's agent has learned, while its worktree is still as the agent left it. Never throws. */
export async function syncBrainAtCompletion(
  ctx: AgentsContext,
  session: SessionContext,
  workspace: string,
): Promise<void> {
  if (await entryExists(workspace)) await syncAndWait(ctx, session, workspace, "end");
}

async function syncAndWait(
  ctx: AgentsContext,
  { slug, project }: SessionContext,
  workspace: string,
  phase: "start" | "end",
): Promise<void> {
  const cloud = projectCloud(ctx, project);
  if (!cloud) return;
  try {
    const result = await ctx.brain.syncBrain(slug, workspace, cloud, project.syncExtra ?? [], phase);
    logSync(slug, result);
    if (result.conflicts.length > 0) {
      const files = result.conflicts.join(", ");
      logWarning("brain-sync", `${slug}: conflicts saved as <file>.conflict.<ts>: ${files}`);
    }
    if (result.errors.length > 0) {
      logWarning("brain-sync", `${slug} warnings: ${result.errors.join("; ")}`);
    }
  } catch (error) {
    logFailure("brain-sync", `Sync failed for ${slug}, continuing`, error);
  }
}

/** Keeps the team's memory in a folder in sync as long as the card's agent lives. */
export function startHeartbeat(
  ctx: AgentsContext,
  { slug, project, cardId }: SessionContext,
  folder: string,
): void {
  const cloud = projectCloud(ctx, project);
  if (!cloud) return;
  ctx.brain.startBrainSyncHeartbeat({
    cardId,
    slug,
    folder,
    cloud,
    syncExtra: project.syncExtra ?? [],
    isStillSynced: async () => {
      const current = await ctx.registry.get(slug);
      return current !== null && projectCloud(ctx, current) !== null;
    },
    isAlive: () => ctx.terminalManager.isAlive(cardId),
  });
}

/** Syncs what the session has learned, after all other syncs that are waiting. Never throws. */
export async function syncBrainAtEnd(
  ctx: AgentsContext,
  { slug, project }: SessionContext,
  workspace: string,
  end: { moment: string; failure: string },
): Promise<void> {
  try {
    const current = (await ctx.registry.get(slug)) ?? project;
    const cloud = projectCloud(ctx, current);
    if (!cloud) return;
    const result = await ctx.brain.queueBrainSync(slug, workspace, cloud, current.syncExtra ?? [], "end");
    logSync(`${slug} (${end.moment})`, result);
  } catch (error) {
    logFailure("brain-sync", `${end.failure} for ${slug}`, error);
  }
}

/** Shows the team whether the card is part of what was agreed with the client. Runs in the background. */
export function matchToScope(ctx: AgentsContext, { slug, project, card }: CardSession): void {
  const cloud = projectCloud(ctx, project);
  if (!cloud) return;
  const { id: cardId, title, prompt } = card;
  ctx.scope.matchCardToScope({ slug, cardId, title, prompt, ...cloud }).catch(() => undefined);
}

function logSync(what: string, { pulled, pushed, merged, conflicts }: BrainSyncResult): void {
  if (pulled.length + pushed.length + merged.length + conflicts.length === 0) return;
  log(
    "brain-sync",
    `${what}: pulled=${pulled.length} pushed=${pushed.length} merged=${merged.length} conflicts=${conflicts.length}`,
  );
}
