/*
 * Decides which project a thread belongs to, by fixed rules first and by a model only if those
 * find nothing. The model's answer counts only after its evidence has been checked against the
 * mails. Each decision is logged with its source and reason, then looked up among the run's
 * projects and written to the item.
 */
import { errorMessage } from "../../../lib/log.js";
import type { ProjectWithSlug } from "../../../store/projects/project-registry.js";
import { matchThreadToProject, type ProjectMatch } from "../match-project.js";
import { stripQuotedText } from "../quoted-text.js";
import { appendMatchLog } from "../triage.js";
import type { BulkRun, BulkThread } from "./bulk-thread.js";
import { askForProject, verifyModelMatch } from "./model-match.js";

/**
 * Finds the project that a thread belongs to, and writes the match to the item. If there is none, marks the thread as
 * skipped and returns null.
 */
export async function matchStep(run: BulkRun, thread: BulkThread): Promise<ProjectWithSlug | null> {
  const { item, last } = thread;
  const match = await findMatch(run, thread);
  const { slug, source, reason } = match;
  const { threadId, subject } = item;
  // Logs before the project is looked up, so threads without a match are recorded too. A failed
  // write is only reported and doesn't stop the thread.
  await appendMatchLog({ threadId, subject, from: last.from, slug, source, reason }).catch((error: unknown) =>
    run.report(`${threadId}: match log not written, ${errorMessage(error)}`),
  );
  const project = run.projects.find((each) => each.slug === slug);
  if (!project) {
    item.skipped = `Needs project: ${reason}`;
    run.report(`${threadId}: needs a project`);
    return null;
  }
  item.project = { slug: project.slug, name: project.name, source, reason };
  return project;
}

async function findMatch(run: BulkRun, { messages, last, triage }: BulkThread): Promise<ProjectMatch> {
  const { projects, accountEmail } = run;
  // Everybody in the thread counts as a recipient here, so a client who only took part in earlier
  // mails can still lead to the project.
  const people = messages.flatMap(({ from, to, cc = "" }) => [from, to, cc]).join(",");
  const match = matchThreadToProject({ from: last.from, to: people, accountEmail, triage }, projects);
  // If the rules return candidates without a slug, the model isn't asked, and the thread ends as
  // "Needs project".
  if (match.slug !== null || match.candidates) return match;

  const bodies = messages.map(({ body }) => stripQuotedText(body)).join("\n\n");
  const heads = [
    `From: ${last.from}`,
    `To: ${last.to}`,
    `Cc: ${last.cc ?? ""}`,
    `Subject: ${last.subject}`,
  ].join("\n");
  const answer = await askForProject(heads, bodies, projects);
  const slug = verifyModelMatch(answer, bodies, projects);
  if (slug !== null) {
    const reason = `Model match, evidence in thread: "${answer.evidence.trim()}"`;
    return { slug, source: "model", reason };
  }
  // The rules' own reason stays if the model chose nothing. If it chose a slug that failed the
  // check, the reason says so, and the slug remains null.
  if (answer.slug === null) return match;
  return { ...match, reason: "The model's evidence does not appear in the thread" };
}
