import { basename, join } from "node:path";
import { BUILD_YOUR_OWN } from "../../../../common/cowork/build-your-own.js";
import type { Card } from "../../../../common/records/board.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { cardWorkOf } from "../../../agents/completion/card-work.js";
import { agentTranscriptPath } from "../../../agents/conversation/find-conversation.js";
import { findBase } from "../../../agents/git/find-base.js";
import { forkOf } from "../../../agents/git/read-refs.js";
import { filesOfSync } from "../../../agents/memory/clear-synced-files.js";
import { entryExists } from "../../../lib/file-there.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import { type ChangedFile, listChangedFiles } from "../../transcript/changed-files.js";

export interface SessionOfCard {
  slug: string;
  cardId: string;
}

/** What an earlier session has to show to the agent that makes a chip of it. */
export interface SkillSource {
  transcript: string;
  workspace: string;
  card: Readonly<Card>;
}

type Context = Pick<CoworkContext, "getBoardManager" | "getSessionManager" | "registry">;

/** The session of a card, or the error that says why no chip can be made of it. */
export async function sessionForSkill(ctx: Context, { slug, cardId }: SessionOfCard): Promise<SkillSource> {
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", "That card isn't there anymore.");
  if (card.chipId === BUILD_YOUR_OWN) {
    throw new RpcError("PRECONDITION_FAILED", "A Build Your Own run can't be turned into a skill.");
  }
  const session = await (await ctx.getSessionManager(slug)).get(cardId);
  const transcript = session?.claudeSessionId ? await agentTranscriptPath(session) : null;
  // Another conversation of the same folder may be anybody's.
  if (!session || !transcript || basename(transcript) !== `${session.claudeSessionId}.jsonl`) {
    throw new RpcError("NOT_FOUND", "That session has no conversation to turn into a skill.");
  }
  return { transcript, workspace: session.workspacePath, card };
}

/** What a session has changed, committed or not; null when its folder is gone. */
export async function filesOfSession(
  project: Pick<ProjectMeta, "repoPath" | "repoBaseRefs">,
  { card, workspace }: { card: Pick<Card, "baseRef" | "repos" | "repoBaseRefs">; workspace: string },
  limit: number,
): Promise<ChangedFile[] | null> {
  if (!(await entryExists(workspace))) return null;
  const work = await cardWorkOf(project, card, workspace);
  const folders = card.repos?.length ? card.repos.map((repo) => join(workspace, repo)) : [workspace];
  // An agent in the project's own folder has no base: what was committed there may be anybody's.
  const places =
    work?.repositories ?? folders.map((worktree) => ({ worktree, repoPath: null, baseRef: null }));
  const found = await Promise.all(
    places.map(async ({ worktree, repoPath, baseRef }) => {
      const [base] = (repoPath && (await findBase(repoPath, baseRef))?.refs) || [];
      const fork = base && (await forkOf(worktree, base, "HEAD"));
      const ours = new Set((await filesOfSync(worktree)).map((file) => join(worktree, file)));
      const files = await listChangedFiles(worktree, { limit: limit + ours.size, since: fork || "HEAD" });
      return files.filter(({ path }) => !ours.has(path));
    }),
  );
  return found.flat().slice(0, limit);
}
