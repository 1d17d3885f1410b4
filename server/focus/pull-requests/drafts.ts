/*
 * Turns git output into prompts for Claude, and the answers into a commit message or a pull
 * request; also forwards finished review prompts to a local or Claude model. Both drafts first
 * check that Claude is installed, then load the session, read git in its working folder and ask
 * Claude from that same folder. A missing Claude makes a draft "unavailable", whereas other
 * problems are thrown as errors whose messages name the cause. Git output passes through one
 * reader that refuses failed runs, and the Claude calls share one function.
 */
import type { FocusSession } from "../../../common/records/focus-session.js";
import { claudeBinSync } from "../../agents/agent/agent-binary.js";
import { runClaude } from "../../agents/agent/agent-run.js";
import { claudeAnswer } from "../../agents/agent/claude-answer.js";
import { readRefs } from "../../agents/git/read-refs.js";
import { gitRead } from "../../agents/git/run-git.js";
import { localChatCompletion } from "../chats/local-model.js";
import type { FocusContext } from "../context.js";

const DRAFT_MS = 120_000;
const REVIEW_MS = 300_000;
/**
 * The two diff limits work at different stages: the byte limit stops reading git's output, and
 * this one cuts what goes into the prompt.
 */
const DIFF_CHARACTERS = 60_000;
const DIFF_BYTES = 4 * 1024 * 1024;
/**
 * Keeps the user's git configuration from changing the diff: no external diff or text conversion
 * programs run, and no colour codes appear even if color.ui is "always".
 */
const DIFF = ["diff", "--no-ext-diff", "--no-textconv", "--no-color"];

export function canDraft(): boolean {
  return claudeBinSync() !== null;
}

export async function draftCommitMessage(
  ctx: FocusContext,
  sessionId: string,
): Promise<{ available: boolean; text: string }> {
  // Comes before the session lookup, so without Claude the result is "unavailable" even for an
  // unknown session.
  if (!canDraft()) return { available: false, text: "" };
  const { workingProjectDir: folder } = await sessionWithFolder(ctx, sessionId);
  const [diff, subjects] = await Promise.all([
    readText(folder, [...DIFF, "--cached"]),
    // Ignore errors, because git has no log before the first commit.
    readText(folder, ["log", "-10", "--format=%s"]).catch(() => ""),
  ]);
  if (diff.trim() === "") throw new Error("Nothing is staged");
  const text = await draft(folder, [
    "Write a Git commit message for the staged changes below. Match the style of the recent subjects. Reply with only the message: a subject line under 72 characters, then, if the change needs it, a blank line and a short body.",
    "",
    "Recent subjects:",
    subjects.trim() || "(none yet)",
    "",
    "Staged diff:",
    cutDiff(diff),
  ]);
  return { available: true, text };
}

export async function draftPullRequest(
  ctx: FocusContext,
  sessionId: string,
  base: string,
): Promise<{ available: boolean; title: string; body: string }> {
  if (!canDraft()) return { available: false, title: "", body: "" };
  const { workingProjectDir: folder } = await sessionWithFolder(ctx, sessionId);
  // A name that starts with a dash is refused before any git command is built from it.
  if (base.startsWith("-")) throw new Error("Invalid base branch");
  // Prefer the remote-tracking branch. The local branch may be outdated, and the draft would then include other
  // people's work.
  const candidates = [`refs/remotes/origin/${base}`, `refs/heads/${base}`, `refs/remotes/${base}`];
  const known = await readRefs(folder, candidates);
  const from = candidates.find((ref) => known.has(ref));
  if (from === undefined) throw new Error(`No branch named ${base}.`);
  // Two dots list the commits that HEAD has and the base lacks. Three dots compare HEAD with the
  // point where the branch forked, so newer work on the base doesn't show up as removals.
  const [log, stat, diff] = await Promise.all([
    readText(folder, ["log", "--no-merges", "--format=%s%n%b", `${from}..HEAD`]),
    readText(folder, [...DIFF, "--stat", `${from}...HEAD`]),
    readText(folder, [...DIFF, `${from}...HEAD`]),
  ]);
  // Both must be empty to refuse. An empty commit has a log entry but no diff, and a branch
  // holding only merges can have a diff but no log, because merges are left out.
  if (log.trim() === "" && diff.trim() === "") throw new Error(`Nothing on this branch beyond ${base}`);
  const answer = await draft(folder, [
    "Write a GitHub pull request for the branch described below. Reply with only the pull request: a title line under 72 characters, then a blank line, then a Markdown body that says what changed and why, with a short checklist of how to test it when the diff makes that clear.",
    "",
    "Commits:",
    log.trim() || "(none)",
    "",
    "Files:",
    stat.trim(),
    "",
    "Diff:",
    cutDiff(diff),
  ]);
  // The answer is already trimmed, so its first line is the title. "Add x", a blank line and "Why"
  // give the title "Add x" and the body "Why"; a single line gives an empty body.
  const [title = "", ...body] = answer.split("\n");
  return { available: true, title: title.trim(), body: body.join("\n").trim() };
}

/** Sends the prompt for a review to the session's local model or to a Claude model, and returns the answer. */
export async function askReviewer(
  ctx: FocusContext,
  sessionId: string,
  reviewer: string,
  prompt: string,
): Promise<string> {
  const { workingProjectDir, localLlm } = await sessionWithFolder(ctx, sessionId);
  if (reviewer === "local") {
    if (!localLlm) throw new Error("No local LLM endpoint is set up for this session");
    return localChatCompletion(localLlm, [{ role: "user", content: prompt }], { timeoutMs: REVIEW_MS });
  }
  if (!canDraft()) throw new Error("Claude Code was not found on this computer");
  // Any reviewer other than "local" is passed on as the name of a Claude model.
  return ask(workingProjectDir, { model: reviewer, prompt, timeoutMs: REVIEW_MS });
}

/**
 * An unknown session and a session without a folder fail with the same message, so callers can
 * rely on the folder being set.
 */
async function sessionWithFolder(ctx: FocusContext, sessionId: string): Promise<FocusSession> {
  const session = await (await ctx.getFocusStore()).get(sessionId);
  if (!session?.workingProjectDir) throw new Error("No working project directory");
  return session;
}

/**
 * Returns git's output, cut off if it is too long. Throws if git fails, because that doesn't mean that there are no
 * changes.
 */
async function readText(folder: string, args: readonly string[]): Promise<string> {
  const options = { timeoutMs: 15_000, maxBytes: DIFF_BYTES };
  const { code, stdout, stderr, truncated } = await gitRead(folder, args, options);
  // A run that was cut at the byte limit may end with a failure code, but its partial output is
  // still used. A failure without any error text is reported as a timeout.
  if (code !== 0 && !truncated) throw new Error(stderr.trim() || "Git did not answer in time.");
  return stdout;
}

/**
 * A diff of 70,000 characters keeps its first 60,000 and gets a marker, which tells the model that
 * the rest is absent. A diff of exactly 60,000 stays whole.
 */
function cutDiff(diff: string): string {
  return diff.length > DIFF_CHARACTERS ? `${diff.slice(0, DIFF_CHARACTERS)}\n(diff truncated)\n` : diff;
}

async function draft(folder: string, lines: readonly string[]): Promise<string> {
  return (await ask(folder, { model: "haiku", prompt: lines.join("\n"), timeoutMs: DRAFT_MS })).trim();
}

/** Runs Claude without tools and without the folder's settings, because the prompt contains text from other people. */
async function ask(
  cwd: string,
  { model, prompt, timeoutMs }: { model: string; prompt: string; timeoutMs: number },
): Promise<string> {
  // The strict flag limits MCP servers to those given on the command line, and none are given
  // here.
  const shutIn = ["--tools", "", "--setting-sources", "user", "--strict-mcp-config"];
  const args = ["--print", "--output-format", "json", "--model", model, ...shutIn];
  // The prompt is handed over as input, not as an argument, so a long diff doesn't meet the
  // system's limit on argument length.
  const answer = claudeAnswer(await runClaude(args, { input: prompt, cwd, timeoutMs }));
  if (answer.reason !== undefined) throw new Error(answer.reason);
  return answer.text;
}
