import { basename } from "node:path";
import { BUILD_YOUR_OWN } from "../../../../common/cowork/build-your-own.js";
import type { Card } from "../../../../common/records/board.js";
import type { ProjectMeta } from "../../../../common/records/project.js";
import { agentTranscriptPath } from "../../../agents/conversation/find-conversation.js";
import { entryExists } from "../../../lib/file-there.js";
import { RpcError } from "../../../lib/rpc-error.js";
import type { CoworkContext } from "../../context.js";
import type { ChangedFile } from "../../transcript/changed-files.js";
import { type CardBase, filesSince, findStartCommits } from "../../transcript/session-files.js";

export interface SessionOfCard {
  slug: string;
  cardId: string;
}

/** What the agent that creates a chip gets from an earlier session. */
export interface SkillSource {
  transcript: string;
  workspace: string;
  card: Readonly<Card>;
}

type Context = Pick<CoworkContext, "getBoardManager" | "getSessionManager" | "registry">;

/** Returns the session of a card. Throws an error for the user if no chip can be made from it. */
export async function sessionForSkill(ctx: Context, { slug, cardId }: SessionOfCard): Promise<SkillSource> {
  const card = await (await ctx.getBoardManager(slug)).getCard(cardId);
  if (!card) throw new RpcError("NOT_FOUND", "That card isn't there anymore.");
  if (card.chipId === BUILD_YOUR_OWN) {
    throw new RpcError("PRECONDITION_FAILED", "A Build Your Own run can't be turned into a skill.");
  }
  const session = await (await ctx.getSessionManager(slug)).get(cardId);
  const transcript = session?.claudeSessionId ? await agentTranscriptPath(session) : null;
  // Don't use another conversation in the same folder, because it may belong to somebody else.
  if (!session || !transcript || basename(transcript) !== `${session.claudeSessionId}.jsonl`) {
    throw new RpcError("NOT_FOUND", "That session has no conversation to turn into a skill.");
  }
  return { transcript, workspace: session.workspacePath, card };
}

/** Returns the files that a session changed, committed or not. Null if its folder no longer exists. */
export async function filesOfSession(
  project: Pick<ProjectMeta, "repoPath" | "repoBaseRefs">,
  { card, workspace }: Pick<SkillSource, "workspace"> & { card: CardBase },
  limit: number,
): Promise<ChangedFile[] | null> {
  if (!(await entryExists(workspace))) return null;
  const files = await filesSince(await findStartCommits(project, card, workspace), limit);
  return files.slice(0, limit);
}
