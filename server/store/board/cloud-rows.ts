import { isObject, parseJson } from "../../../common/json.js";
import type { Card, Column, Dependency, Effort, SourceEmail } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { parseLinkedTask } from "../../../common/records/linked-task.js";

/** A record as the team cloud keeps it: names in snake case, lists and objects often as JSON text. */
type Row = Record<string, unknown>;

const EFFORTS: readonly Effort[] = ["auto", "low", "medium", "high", "max"];

export function columnFromRow(value: unknown): Column {
  const row = isRow(value) ? value : {};
  return {
    id: text(row.id) ?? "",
    title: text(row.title) ?? "",
    locked: Boolean(row.locked),
    gateType: row.gate_type === "review" ? "review" : null,
    position: number(row.position) ?? 0,
  };
}

export function dependencyFromRow(value: unknown): Dependency {
  const row = isRow(value) ? value : {};
  return { from: text(row.from_card_id) ?? "", to: text(row.to_card_id) ?? "" };
}

export function cardFromRow(value: unknown): Card {
  const row = isRow(value) ? value : {};
  return {
    id: text(row.id) ?? "",
    title: text(row.title) ?? "",
    prompt: text(row.prompt) ?? "",
    originalPrompt: text(row.original_prompt),
    columnId: text(row.column_id) ?? BACKLOG_COLUMN,
    isolation: row.isolation === "direct" ? "direct" : "worktree",
    baseRef: text(row.base_ref) ?? "main",
    autoReview: Boolean(row.auto_review),
    autoCommit: Boolean(row.auto_commit),
    autoComplete: optional(row.auto_complete, Boolean),
    dangerouslySkipPermissions: Boolean(row.yolo),
    effort: EFFORTS.find((effort) => effort === row.effort) ?? "high",
    model: text(row.model),
    agent: text(row.agent),
    skills: texts(row.skills),
    tools: optional(row.tools, texts),
    addDirs: optional(row.add_dirs, texts),
    chipId: text(row.chip_id),
    siteId: text(row.site_id),
    requestMeta: text(row.request_meta),
    repos: texts(row.repos),
    repoBaseRefs: textMap(row.repo_base_refs),
    preCommands: texts(row.pre_commands),
    mcps: texts(row.mcps),
    tags: texts(row.tags),
    assignee: text(row.assigned_user),
    primaryAssigneeUserId: text(row.primary_assignee_user_id) ?? number(row.primary_assignee_user_id),
    primaryAssigneeName: text(row.primary_assignee_name),
    primaryAssigneeSub: text(row.primary_assignee_sub),
    notes: text(row.notes) ?? "",
    dnaExampleUploadId: text(row.dna_example_upload_id),
    dnaOutputSlug: text(row.dna_output_slug),
    dnaRepoUrl: text(row.dna_repo_url),
    dnaRepoPath: text(row.dna_repo_path),
    dnaSyncClientSlug: text(row.dna_sync_client_slug),
    dnaSyncTitle: text(row.dna_sync_title),
    dnaSyncFailure: syncFailure(row.dna_sync_failure),
    marrowbyIssueKey: text(row.marrowby_issue_key),
    marrowbyIssueTitle: text(row.marrowby_issue_title),
    teamworkTicketId: number(row.teamwork_ticket_id),
    teamworkTicketTitle: text(row.teamwork_ticket_title),
    previewUrl: text(row.preview_url),
    previewVersion: number(row.preview_version),
    previewPublishedAt: text(row.preview_published_at),
    previewTitle: text(row.preview_title),
    previewClientSlug: text(row.preview_client_slug),
    sourceEmail: sourceEmail(row.source_email),
    linkedTask: parseLinkedTask(row.linked_task),
    inProgressSince: moment(row.in_progress_since),
    totalTimeMs: number(row.total_time_ms) ?? 0,
    createdAt: text(row.created_at) ?? "",
    updatedAt: text(row.updated_at) ?? "",
    trashedAt: moment(row.trashed_at),
  };
}

/** What the team cloud takes for a new card. */
export function newCardBody(card: Readonly<Card>): Row {
  return {
    id: card.id,
    title: card.title,
    prompt: card.prompt,
    originalPrompt: card.originalPrompt ?? card.prompt,
    columnId: card.columnId,
    isolation: card.isolation,
    baseRef: card.baseRef,
    autoReview: card.autoReview,
    autoCommit: card.autoCommit,
    yolo: card.dangerouslySkipPermissions,
    skerrow: false,
    effort: card.effort,
    model: card.model,
    agent: card.agent,
    autoComplete: card.autoComplete,
    skills: card.skills,
    tools: card.tools,
    addDirs: card.addDirs,
    chipId: card.chipId,
    repos: card.repos ?? [],
    repoBaseRefs: card.repoBaseRefs,
    preCommands: card.preCommands,
    mcps: card.mcps,
    assignedUser: card.assignee,
    primaryAssigneeUserId: card.primaryAssigneeUserId,
    primaryAssigneeName: card.primaryAssigneeName,
    tags: card.tags,
    teamworkTicketId: card.teamworkTicketId,
    teamworkTicketTitle: card.teamworkTicketTitle,
    sourceEmail: jsonText(card.sourceEmail),
    linkedTask: jsonText(card.linkedTask),
  };
}

/** What the team cloud takes for a change: a field that is given empty is cleared, the others stay. */
export function cardChangesBody(patch: Partial<Card>): Row {
  const body: Row = {};
  for (const [name, value] of Object.entries(patch)) {
    const isText = name === "sourceEmail" || name === "linkedTask";
    body[name === "assignee" ? "assignedUser" : name] = (isText ? jsonText(value) : value) ?? null;
  }
  return body;
}

const jsonText = (value: unknown) => (value ? JSON.stringify(value) : undefined);

function isRow(value: unknown): value is Row {
  return typeof value === "object" && value !== null;
}

function text(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

function number(value: unknown): number | undefined {
  return typeof value === "number" ? value : undefined;
}

function optional<T>(value: unknown, read: (value: unknown) => T): T | undefined {
  return value === undefined || value === null ? undefined : read(value);
}

function texts(value: unknown): string[] {
  const list = parsed(value);
  return Array.isArray(list) ? list.filter((item) => typeof item === "string") : [];
}

/** A time in milliseconds, which some rows keep as the text of a date. */
function moment(value: unknown): number | null {
  const time = typeof value === "string" ? Date.parse(value) : value;
  return typeof time === "number" && Number.isFinite(time) ? time : null;
}

function textMap(value: unknown): Record<string, string> | undefined {
  const map = parsed(value);
  if (!isObject(map)) return undefined;
  return Object.fromEntries(
    Object.entries(map).filter((entry): entry is [string, string] => typeof entry[1] === "string"),
  );
}

function syncFailure(value: unknown): Card["dnaSyncFailure"] {
  const { code, reason, at } = textMap(value) ?? {};
  return code !== undefined && reason !== undefined && at !== undefined ? { code, reason, at } : undefined;
}

function sourceEmail(value: unknown): SourceEmail | undefined {
  const { messageId, threadId, gmailUrl, from = "", subject = "", receivedAt } = textMap(value) ?? {};
  if (messageId === undefined || threadId === undefined || gmailUrl === undefined) return undefined;
  return { messageId, threadId, from, subject, receivedAt, gmailUrl };
}

/** JSON text as what it says; anything else as it is. */
function parsed(value: unknown): unknown {
  return typeof value === "string" ? parseJson(value) : value;
}
