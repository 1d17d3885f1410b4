import { randomUUID } from "node:crypto";
import { recordAudit } from "../../store/cloud/audit.js";
import { getBrainToken } from "../../store/tokens/minted-tokens.js";
import { marrowbyTokenEnv, stripInternalEnv } from "../agent/agent-env.js";
import { type AgentDescriptor, getAgentDescriptor } from "../agent/agent-registry.js";
import { claudeBaseDirArgs, claudeBaseDirOf } from "../agent/base-folder.js";
import { chipSessionArgs } from "../agent/chip-run.js";
import { buildTaskMcpContext, writeTaskMcpConfig } from "../agent/task-mcp-config.js";
import type { AgentsContext } from "../context.js";
import type { CardSession } from "./card-session.js";
import { prepareAwsEmulator } from "./emulator.js";
import { sessionEnvWithSecrets } from "./secrets/index.js";

/** The conversation that an agent starts with. */
export type Conversation =
  | { kind: "new" }
  | { kind: "resume"; sessionId: string }
  /** We don't know the conversation's id, so the agent continues the newest one in its folder. */
  | { kind: "continue" };

export interface AgentCommand {
  agent: AgentDescriptor;
  args: string[];
  env: NodeJS.ProcessEnv;
  /** The id of a new conversation. Null if the agent chooses it, or if it continues an earlier conversation. */
  newSessionId: string | null;
  /** What to tell the agent about its AWS emulator. */
  emulatorLine: string | null;
}

/** Returns the command line and the environment of a card's agent. */
export async function buildAgentCommand(
  ctx: AgentsContext,
  session: CardSession,
  workspace: string,
  conversation: Conversation,
  action: "start" | "start-all" | "resume",
): Promise<AgentCommand> {
  const { slug, project, card, cardId } = session;
  const agent = getAgentDescriptor(card.agent);
  const isClaude = agent.id === "claude";
  const chipFlags = await chipSessionArgs(card, { source: slug, taskId: cardId });
  // Whether the agent gets the user's servers and permissions. A chip's agent doesn't, because it may only use what its
  // own settings name.
  const isFree = isClaude && !chipFlags;

  const skipsPermissions = isFree && card.dangerouslySkipPermissions === true;
  if (skipsPermissions) recordSkippedPermissions(session, action);
  const [mcpConfig, secrets] = await Promise.all([
    isFree ? writeMcpConfig(ctx, session, workspace) : null,
    sessionEnvWithSecrets(slug, getBrainToken()),
  ]);
  const base = claudeBaseDirArgs(isFree ? claudeBaseDirOf(project, ctx.config) : undefined);
  const sessionId = randomUUID();
  const model = card.model;
  const args = [
    ...(skipsPermissions ? ["--dangerously-skip-permissions"] : []),
    ...earlierConversation(conversation),
    ...(mcpConfig ? ["--mcp-config", mcpConfig] : []),
    ...base.args,
    ...agent.args(conversation.kind === "new" ? { model, effort: card.effort, sessionId } : { model }),
    ...agent.nameArgs(card.title),
    ...(chipFlags ?? []),
  ];
  const emulator = await prepareAwsEmulator({
    enabled: project.awsEmulator === true,
    cardId,
    workspacePath: workspace,
    spawnEnv: { ...secrets, ...(isClaude ? marrowbyTokenEnv(ctx.config) : {}), ...base.env },
  });
  return {
    agent,
    args,
    env: chipFlags ? stripInternalEnv(emulator.env) : emulator.env,
    newSessionId: args.includes(sessionId) ? sessionId : null,
    emulatorLine: emulator.promptLine,
  };
}

function earlierConversation(conversation: Conversation): string[] {
  if (conversation.kind === "new") return [];
  return conversation.kind === "resume" ? ["--resume", conversation.sessionId] : ["--continue"];
}

async function writeMcpConfig(ctx: AgentsContext, session: CardSession, workspace: string) {
  const { slug, project, card, cardId } = session;
  return writeTaskMcpConfig(cardId, await buildTaskMcpContext(ctx, slug, project, card, workspace));
}

function recordSkippedPermissions({ slug, card }: CardSession, action: string): void {
  recordAudit({
    kind: "skip-permissions-start",
    project: slug,
    subject: `card ${card.id} ${card.title}`,
    detail: { action, model: card.model ?? null, where: "card" },
  });
}
