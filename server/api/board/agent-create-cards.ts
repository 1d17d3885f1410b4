import { resolveCardIsolation } from "../../../common/card-isolation.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { gitRead } from "../../agents/git/run-git.js";
import { slugOf } from "../../agents/session/card-session.js";
import { RpcError } from "../../lib/rpc-error.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { ServerContext } from "../context.js";
import { giveBackCardQuota, recordAgentCard, takeCardQuota } from "./agent-cards.js";

interface AgentCardInput {
  title: string;
  prompt: string;
  marrowbyIssueKey?: string;
}

export interface AgentCreated {
  created: { id: string; title: string }[];
  /** How many were asked for beyond what the session may make. */
  refused: number;
}

/** Puts an agent's cards into the board's first column. */
export async function agentCreateCards(
  ctx: ServerContext,
  input: { slug: string; session: string; cards: AgentCardInput[]; baseRef?: string },
): Promise<AgentCreated> {
  const { session, cards } = input;
  const slug = await slugOf(ctx, input.slug);
  const board = await ctx.getBoardManager(slug);
  const [column] = await board.getColumns();
  if (!column) throw new RpcError("BAD_REQUEST", "This board has no columns");
  const place = await placeOfCards(ctx, slug, input.baseRef);

  const granted = takeCardQuota(session, cards.length);
  const created: AgentCreated["created"] = [];
  try {
    for (const { title, prompt, marrowbyIssueKey } of cards.slice(0, granted)) {
      const { id } = await board.createCard({
        title,
        prompt,
        columnId: column.id,
        ...place,
        tags: ["by-claude"],
      });
      created.push({ id, title });
      // At once: should a later card fail, the session can still run this one.
      await recordAgentCard(slug, session, id);
      if (marrowbyIssueKey) await board.updateCard(id, { marrowbyIssueKey });
    }
  } finally {
    giveBackCardQuota(session, granted - created.length);
  }
  return { created, refused: cards.length - granted };
}

async function placeOfCards(ctx: ServerContext, slug: string, baseRef: string | undefined) {
  const project = await ctx.registry.get(slug).catch(() => null);
  if (baseRef && !(await isCommit(project, baseRef))) {
    throw new RpcError("BAD_REQUEST", `No branch or commit ${baseRef} in the project's repository`);
  }
  const branch = baseRef ?? (await currentBranch(project));
  const place = resolveCardIsolation(project?.cardDefaults, ctx.config.cardDefaults, branch);
  return baseRef ? { ...place, baseRef } : place;
}

async function isCommit(project: ProjectMeta | null, ref: string): Promise<boolean> {
  const args = ["rev-parse", "--verify", "--quiet", "--end-of-options", `${ref}^{commit}`];
  return (await askGit(project, args)) !== null;
}

function currentBranch(project: ProjectMeta | null): Promise<string | null> {
  return askGit(project, ["branch", "--show-current"]);
}

/** Null when git has no answer. */
async function askGit(project: ProjectMeta | null, args: string[]): Promise<string | null> {
  if (!project?.repoPath) return null;
  try {
    const { code, stdout } = await gitRead(project.repoPath, args);
    return code === 0 ? stdout.trim() : null;
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    return null;
  }
}
