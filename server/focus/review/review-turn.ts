import type { FocusTurn } from "../../../common/focus/snapshots.js";
import type { FocusSession } from "../../../common/records/focus-session.js";
import type { FocusContext } from "../context.js";
import { askReviewer } from "../pull-requests/drafts.js";
import { parseReviewFindings } from "./findings.js";
import { anchorFindings, linesShownIn } from "./place-findings.js";
import { currentText } from "./placed-comments.js";
import { buildReviewerPrompt } from "./reviewer-prompt.js";

export const REVIEWERS = ["haiku", "sonnet", "opus", "local"] as const;
export type Reviewer = (typeof REVIEWERS)[number];

export interface ReviewOutcome {
  found: number;
  added: number;
  /** Findings that were invalid, couldn't be placed in a file, or exceeded a limit. */
  skipped: number;
}

const REVIEW_DIFF_MAX_CHARS = 200_000;
const NAME_MAX_CHARS = 100;

/** Lets a model review what one turn of the agent changed, and adds its findings as comments. */
export async function reviewTurn(
  ctx: FocusContext,
  session: FocusSession,
  n: number,
  reviewer: Reviewer,
): Promise<ReviewOutcome> {
  const { id, workingProjectDir } = session;
  const workspace = await ctx.getFocusWorkspace();
  const turn = (await workspace.turns(session)).find((one) => one.n === n);
  const changed = changedFiles(turn, n);
  const { patch, truncated } = await workspace.turnPatch(session, n, REVIEW_DIFF_MAX_CHARS);
  // An empty patch is an error, because the turn has changed files. The reviewer would find nothing wrong in it.
  if (patch === "") throw new Error(`The changes of turn ${n} could not be read`);
  const prompt = buildReviewerPrompt(turn?.prompt ?? null, patch, truncated);
  const { findings, skipped } = parseReviewFindings(await askReviewer(ctx, id, reviewer, prompt));
  const comments = await anchorFindings(findings, changed, {
    readEnd: cachedByPath((path) => workspace.readSnapshot(session, { turn: n, at: "end" }, path)),
    readCurrent: cachedByPath((path) => currentText(workingProjectDir, path)),
    shown: linesShownIn(patch),
  });
  const by = `${labelOf(session, reviewer)} review`;
  const { added } = await (await ctx.getFocusStore()).addReviewComments(id, comments, by);
  return { found: findings.length, added, skipped: skipped + findings.length - added };
}

function changedFiles(turn: FocusTurn | undefined, n: number): ReadonlySet<string> {
  if (!turn) throw new Error(`Turn ${n} is not on the timeline`);
  if (turn.endedAt === null) throw new Error(`Turn ${n} is still running; review it when it ends`);
  if (!turn.start || !turn.end || !turn.files) throw new Error(`Turn ${n}'s snapshots are missing`);
  const changed = turn.files.filter(({ status }) => status !== "D").map(({ path }) => path);
  if (changed.length === 0) throw new Error(`Turn ${n} left no changed file to review`);
  return new Set(changed);
}

/** Caches the results by path, because several findings are often in the same file. */
function cachedByPath<T>(read: (path: string) => Promise<T>): (path: string) => Promise<T> {
  const known = new Map<string, Promise<T>>();
  return (path) => {
    const reading = known.get(path) ?? read(path);
    known.set(path, reading);
    return reading;
  };
}

function labelOf({ localLlm }: FocusSession, reviewer: Reviewer): string {
  if (reviewer !== "local") return reviewer.charAt(0).toUpperCase() + reviewer.slice(1);
  return (localLlm?.model ?? "Local model").slice(0, NAME_MAX_CHARS - " review".length);
}
