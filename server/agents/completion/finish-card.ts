import type { ApproveResult, Blocked, Published, PushResult } from "../../../common/completion/results.js";
import type { Card } from "../../../common/records/board.js";
import { errorMessage } from "../../lib/log.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { RpcError } from "../../lib/rpc-error.js";
import { recordAudit } from "../../store/cloud/audit.js";
import { hasNothingToLand } from "../../store/cowork/cowork-cards.js";
import { FolderNotTrustedError } from "../../store/trust/folder-trust.js";
import type { AgentsContext } from "../context.js";
import { assertDesignCardClosable, VERSIONS_APART } from "../designs/design-gate.js";
import { unfinishedIn } from "../git/unfinished.js";
import type { SessionPlace } from "../session/card-session.js";
import { syncBrainAtCompletion } from "../session/project-cloud.js";
import { complete, openPlace } from "./approve-card.js";
import { type CardWork, isDesignWork, wholeCardWork } from "./card-work.js";
import { commitSessionWork, pushSummary, type SessionWorkResult } from "./commit-session-work.js";
import { findCardWork, workIsElsewhere } from "./find-work.js";
import { completeOnce } from "./once-per-card.js";
import { beginCompletion } from "./progress.js";
import { repairWorktreeHeads } from "./repair-heads.js";
import { lookAtSentWork, type SentWorkFates } from "./sent-work.js";

export type FinishResult = ApproveResult & { published: Published };

const NOTHING: Published = { worktrees: 0, warning: null };

/** Commits all that a card's session left, pushes its branch where the project pushes, and completes the card. */
export async function finishCard(
  ctx: AgentsContext,
  slugOrId: string,
  taskId: string,
): Promise<FinishResult> {
  assertPlainName(taskId, "task id");
  const result = await completeOnce(taskId, "finish", async () => {
    beginCompletion(taskId);
    return finish(ctx, await openPlace(ctx, slugOrId, taskId));
  });
  // Another request may have completed the card meanwhile.
  return { published: NOTHING, ...result };
}

async function finish(ctx: AgentsContext, place: SessionPlace): Promise<FinishResult> {
  const { slug, project, cardId, board, sessions } = place;
  const card = await board.getCard(cardId).catch(() => null);
  const found = await findCardWork(place, card);
  if (found.kind === "elsewhere") throw workIsElsewhere(found.owner);
  if (found.kind === "nowhere") {
    throw new RpcError("NOT_FOUND", "This card has no session, so there is nothing to finish.");
  }
  await assertDesignCardClosable(ctx, slug, cardId);
  const { workspace: workspacePath } = found;
  if (hasNothingToLand(project, card)) {
    return { ...(await complete(ctx, place, { card, isMemorySynced: true })), published: NOTHING };
  }
  const work = await wholeCardWork(project, card, workspacePath);
  // Who makes designs knows of pages, and nothing of git.
  if (work && isDesignWork(work) && (await unfinishedIn(work.workspace))) {
    const wayOn = "Ask it in its chat to go on, then finish again.";
    throw new RpcError("PRECONDITION_FAILED", `${VERSIONS_APART} ${wayOn}`);
  }
  if (work) await syncBrainAtCompletion(ctx, place, work.workspace);
  const blocked = work && (await repairWorktreeHeads(sessions, cardId, work));
  if (blocked) return { ...blocked, published: NOTHING };

  // Before anything is committed or sent up: what was merged elsewhere would come back there.
  const fates: Blocked | SentWorkFates = work ? await lookAtSentWork(place, work, {}) : new Map();
  if ("blocked" in fates) return { ...fates, published: NOTHING };
  const isMerged = (repo: string | null) => fates.get(repo)?.landed !== undefined;
  const { worktrees, pushes } = isMerged(null)
    ? { worktrees: [], pushes: [] }
    : await commitWork(ctx, place, card, { workspacePath, work, isMerged });
  for (const push of pushes) recordPush(slug, cardId, card, push);
  const published = { worktrees: worktrees.length, warning: pushSummary(pushes) };
  return { ...(await complete(ctx, place, { card, isMemorySynced: true, fates })), published };
}

interface SessionWork {
  workspacePath: string;
  work: CardWork | null;
  /** Whether the card's work in a repository was merged elsewhere. */
  isMerged(repo: string): boolean;
}

async function commitWork(
  ctx: AgentsContext,
  { project, cardId }: SessionPlace,
  card: Readonly<Card> | null,
  { workspacePath, work, isMerged }: SessionWork,
): Promise<SessionWorkResult> {
  const bases = work?.repositories.map(({ repo, baseRef }) => [repo ?? "", baseRef ?? ""] as const);
  try {
    return await commitSessionWork({
      workspacePath,
      projectRepoPath: project.repoPath,
      repos: card?.repos?.filter((repo) => !isMerged(repo)),
      message: `chore: session work for ${cardId}, captured on finish`,
      push: project.pushOnComplete === true,
      baseRef: card?.baseRef,
      bases: Object.fromEntries(bases ?? []),
      syncedKeys: ctx.brain,
    });
  } catch (error) {
    if (error instanceof FolderNotTrustedError) throw error;
    throw new RpcError("PRECONDITION_FAILED", errorMessage(error));
  }
}

function recordPush(project: string, cardId: string, card: Readonly<Card> | null, push: PushResult): void {
  const { branch, state } = push;
  const ok = state === "pushed" || state === "upToDate";
  const subject = card ? `card ${card.id} ${card.title}` : `card ${cardId}`;
  recordAudit({ kind: "push", project, subject, detail: { branch, state, ok, step: "finish" } });
}
