import { withPeriod } from "../../../common/with-period.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { type MailRow, titleOf, withAttachments } from "./mail-rows.js";

export type ImportStep = "creating" | "labeling";

export interface MailImport {
  slug: string;
  rows: readonly MailRow[];
  repos: readonly string[];
  onStep: (step: ImportStep) => void;
  /** Whether the user has cancelled. No further cards are created then. */
  isCancelled: () => boolean;
}

export interface ImportedMail {
  created: number;
  /** The mails that still have to be imported. If a mail's card couldn't be created, `failure` has the reason. */
  left: MailRow[];
  problems: string[];
}

/**
 * Creates cards from the mails that the user has included. Labels the imported and the skipped mails, so that they
 * aren't offered again.
 */
export async function importMail(run: MailImport): Promise<ImportedMail> {
  const { isCancelled, onStep } = run;
  onStep("creating");
  const { rows, problems, loginFailure } = await downloadAll(run);
  if (loginFailure) return { created: 0, left: rows, problems: [loginFailure] };

  const done: MailRow[] = [];
  const left: MailRow[] = [];
  for (const row of rows) {
    if (isCancelled()) left.push(row);
    else if (!row.isIncluded) done.push(row);
    else {
      const failure = await createCard(run, row);
      if (failure === null) done.push(row);
      else left.push({ ...row, failure });
    }
  }
  const created = done.filter(({ isIncluded }) => isIncluded).length;
  if (created > 0) void refreshCards();
  onStep("labeling");
  const labelProblem = await labelThreads(done, left);
  return { created, left, problems: [...attachmentProblems(problems), ...labelProblem] };
}

interface Downloads {
  rows: MailRow[];
  problems: string[];
  loginFailure?: string;
}

/** Downloads the attachments of one mail after another, because each may have many megabytes. */
async function downloadAll({ slug, rows, isCancelled }: MailImport): Promise<Downloads> {
  const after: MailRow[] = [];
  const problems: string[] = [];
  for (const row of rows) {
    const { threadId, attachments = [] } = row.email;
    const isNeeded = row.isIncluded && attachments.length > 0 && !row.attachmentDir;
    if (!isNeeded || isCancelled()) {
      after.push(row);
      continue;
    }
    try {
      const { gmailUrl } = row.sourceEmail;
      const expected = attachments.map(({ filename, mimeType }) => ({ filename, mimeType }));
      const input = { slug, threadId, gmailUrl, expected };
      const answer = await server.gmail.downloadAttachments.mutate(input, longCall);
      if (answer.loginRequired) {
        const rest = rows.slice(after.length);
        return { rows: [...after, ...rest], problems, loginFailure: loginText(answer.profileDir) };
      }
      const { downloadedPaths, targetDir, errors } = answer;
      after.push(downloadedPaths.length > 0 && targetDir ? withAttachments(row, targetDir, errors) : row);
      if (errors.length > 0) problems.push(`${titleOf(row)}: ${errors.join("; ")}`);
    } catch (error) {
      after.push(row);
      problems.push(`${titleOf(row)}: download failed — ${errorSentence(error)}`);
    }
  }
  return { rows: after, problems };
}

function loginText(profileDir: string): string {
  return (
    `Gmail login needed. Open Chrome at https://mail.google.com with Plenara's own profile (${profileDir}) and sign in once. ` +
    "Then click Create again — subsequent imports will download attachments silently."
  );
}

function attachmentProblems(problems: readonly string[]): string[] {
  if (problems.length === 0) return [];
  return [`Some attachments did not download:${problems.map((problem) => `\n  - ${problem}`).join("")}`];
}

/** Returns why the card couldn't be created. Null if it was. */
async function createCard(run: MailImport, row: MailRow): Promise<string | null> {
  try {
    await server.board.createCard.mutate({
      slug: run.slug,
      title: titleOf(row),
      prompt: row.prompt,
      columnId: "backlog",
      isolation: "worktree",
      ...(run.repos.length > 0 && { repos: [...run.repos] }),
      autoReview: true,
      autoCommit: true,
      // The text comes from outside, so the agent must ask before it acts.
      dangerouslySkipPermissions: false,
      effort: "high",
      sourceEmail: row.sourceEmail,
    });
    return null;
  } catch (error) {
    return errorSentence(error);
  }
}

async function labelThreads(done: readonly MailRow[], left: readonly MailRow[]): Promise<string[]> {
  // Don't label a thread while one of its mails still waits for a card, otherwise that mail wouldn't be offered again.
  const waiting = threadsOf(left);
  const threads = [...threadsOf(done)].filter((thread) => !waiting.has(thread));
  if (threads.length === 0) return [];
  const withCard = threadsOf(done.filter(({ isIncluded }) => isIncluded));
  const kept = threads.filter((thread) => withCard.has(thread)).length;
  try {
    const { labeled, errors } = await server.gmail.labelImported.mutate({ threadIds: threads }, longCall);
    if (labeled >= threads.length) return [];
    const counts = `${kept} kept + ${threads.length - kept} skipped`;
    return [
      `Labeled ${labeled} of ${threads.length} threads (${counts}) — ${threads.length - labeled} failed.` +
        (errors[0] ? ` First error: ${errors[0]}` : "") +
        " Re-running the import may surface them again.",
    ];
  } catch (error) {
    return [
      `${withPeriod(`Labeling step failed: ${errorSentence(error)}`)} Source threads were NOT labeled — they may reappear on the next import.`,
    ];
  }
}

function threadsOf(rows: readonly MailRow[]): Set<string> {
  return new Set(rows.map(({ email }) => email.threadId));
}
