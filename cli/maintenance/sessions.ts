/*
 * Judges the session records of the projects and, on request, marks the unneeded ones as
 * completed. sessionsAudit collects the records with their board cards, has each one classified,
 * and prints the chosen verdicts and a summary. The audit holds no lock while it judges, so
 * closeRecord reads the record again under the lock and compares updatedAt before it writes. A
 * project whose sessions can't be read, or a record that can't be closed, is reported and sets the
 * exit code, while the others go on.
 */
import type { SessionRecord } from "../../common/records/session.js";
import { findLivingSessions } from "../../server/agents/terminal/living-sessions.js";
import type { ServerContext } from "../../server/api/context.js";
import { entryExists } from "../../server/lib/file-there.js";
import { errorMessage } from "../../server/lib/log.js";
import { readOwnCards } from "../../server/store/board/read-own-cards.js";
import { damagedProjects } from "../../server/store/projects/project-metas.js";
import { SessionManager } from "../../server/store/sessions/session-manager.js";
import { FILES_AT_ONCE, mapInParallel } from "../../server/store/trust/map-in-parallel.js";
import { openContext } from "../open-context.js";
import { fail, oneLine, print } from "../output.js";
import {
  type AuditedSession,
  classifySessionRecord,
  closableRecords,
  countRecords,
  summarizeSessionAudit,
} from "./session-verdicts.js";

const TITLE_SHOWN = 44;

/** Checks all session records. With `apply`, closes those that are no longer needed. */
export async function sessionsAudit({ apply, all }: { apply?: boolean; all?: boolean }): Promise<void> {
  const context = await openContext();
  const records = await auditSessions(context);
  // No record could be read, and the reason has been printed.
  if (records.length === 0 && process.exitCode) return;
  const closable = closableRecords(records);

  const shown = all ? records : closable;
  for (const record of shown) printRecord(record);
  if (shown.length === 0) print("  Nothing to show.");
  print("");
  print(summarizeSessionAudit(records));
  if (apply) await closeRecords(closable);
  else if (closable.length > 0) print("Re-run with --apply to close these. The transcripts are not touched.");
}

function printRecord({ verdict, projectSlug, taskId, cardTitle, reason }: AuditedSession): void {
  // Cuts by code points, because slicing the string itself could split an emoji into half a
  // surrogate pair.
  const title = cardTitle ? ` ${[...cardTitle].slice(0, TITLE_SHOWN).join("")}` : "";
  print(oneLine(`  [${verdict.padEnd(8)}] ${projectSlug}/${taskId}${title}`));
  // 13 spaces put the reason under the slug: 2 of indent, 10 for the brackets with the padded
  // verdict, and 1 before the slug.
  print(oneLine(`${" ".repeat(13)}${reason}`));
}

async function auditSessions(context: ServerContext): Promise<AuditedSession[]> {
  const projects = await context.registry.listWithSlugs();
  for (const { sentence } of await damagedProjects()) fail(sentence);
  const sessions = (await Promise.all(projects.map(({ slug }) => readSessions(context, slug)))).flat();
  const open = sessions.filter(({ record }) => record.state !== "completed");
  // The empty array makes flatMap drop records without a socket. Completed sessions aren't looked
  // up at all.
  const living = await findLivingSessions(open.flatMap(({ record }) => record.tmuxSocket ?? []));
  return mapInParallel(sessions, FILES_AT_ONCE, async ({ slug, record, cards }) => {
    const { taskId, state, tmuxSocket = "", workspacePath, updatedAt } = record;
    // Undefined if the board has no such card, but also if the board couldn't be read. boardLoaded
    // tells the two apart.
    const card = cards?.get(taskId);
    return classifySessionRecord({
      taskId,
      projectSlug: slug,
      cardTitle: card?.title,
      state,
      columnId: card?.columnId,
      boardLoaded: cards !== null,
      terminalAlive: state !== "completed" && living.has(tmuxSocket),
      workspaceExists: Boolean(workspacePath) && (await entryExists(workspacePath)),
      updatedAt,
    });
  });
}

interface SessionOnBoard {
  slug: string;
  record: Readonly<SessionRecord>;
  /** Null if the board couldn't be read. */
  cards: ReadonlyMap<string, { columnId: string; title: string }> | null;
}

/** Returns the project's session records. Empty if they can't be read, because then nothing is known about them. */
async function readSessions(context: ServerContext, slug: string): Promise<SessionOnBoard[]> {
  // A failed read turns into an empty object here, because a rejection would make Promise.all in
  // auditSessions fail for all projects.
  const records = Object.values(await new SessionManager(slug).list().catch(reportAndSkip));
  if (records.length === 0) return [];
  // A board that can't be read isn't reported. Its null travels on as boardLoaded false, so the
  // records are still judged.
  const found = await readOwnCards(context, slug).catch(() => null);
  const cards = found && new Map(found.map((card) => [card.id, card]));
  return records.map((record) => ({ slug, record, cards }));
}

function reportAndSkip(error: unknown): Record<string, never> {
  fail(error);
  return {};
}

async function closeRecords(records: readonly AuditedSession[]): Promise<void> {
  const failures: string[] = [];
  for (const record of records) {
    try {
      await closeRecord(record);
    } catch (error) {
      failures.push(`  ! ${record.projectSlug}/${record.taskId}: ${errorMessage(error)}`);
    }
  }
  // With 5 records and 2 failures, this gives the count for 3, and the two failures follow.
  print(`Closed ${countRecords(records.length - failures.length)}.`);
  for (const failure of failures) print(oneLine(failure));
  if (failures.length > 0) process.exitCode = 1;
}

/**
 * Closes a session's record. Throws if it has changed since it was checked, because the card may have been continued.
 */
export async function closeRecord({
  projectSlug,
  taskId,
  updatedAt,
}: Pick<AuditedSession, "projectSlug" | "taskId" | "updatedAt">): Promise<void> {
  const manager = new SessionManager(projectSlug);
  // Reading, comparing and writing share one lock, so that no other holder of it can change the
  // record between the check and the write.
  await manager.withLock(async () => {
    const sessions = await manager.list();
    // Object.hasOwn keeps a task id such as "constructor" from finding an inherited property.
    const record = Object.hasOwn(sessions, taskId) ? sessions[taskId] : undefined;
    // This also refuses a record that has been deleted, because undefined differs from the checked
    // timestamp.
    if (record?.updatedAt !== updatedAt) throw new Error("it was changed while this command looked at it");
    const closed: SessionRecord = { ...record, state: "completed", updatedAt: new Date().toISOString() };
    // Hands over the whole map, so the other sessions must come from the list read under this
    // lock.
    await manager.writeSessions({ ...sessions, [taskId]: closed });
  });
}
