import { isObject, parseJson } from "../../../common/json.js";
import type { Card, Column, Dependency, Effort, SourceEmail } from "../../../common/records/board.js";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { parseLinkedTask } from "../../../common/records/linked-task.js";
import {
  CARD_FIELDS,
  type CardFieldName,
  cardField,
  fieldNames,
  type SharedFieldName,
} from "./card-fields.js";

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

/** The column in the cloud's table for each field, such as "assigned_user" for `assignee`. */
const COLUMNS = new Map(
  fieldNames.map((name) => {
    const inCloud = cloudName(name);
    return [name, inCloud.replace(/[A-Z]/g, (letter) => `_${letter.toLowerCase()}`)];
  }),
);

export function cardFromRow(value: unknown): Card {
  const row = isRow(value) ? value : {};
  const at = (name: CardFieldName) => row[COLUMNS.get(name) ?? name];
  return {
    id: text(at("id")) ?? "",
    title: text(at("title")) ?? "",
    prompt: text(at("prompt")) ?? "",
    originalPrompt: text(at("originalPrompt")),
    columnId: text(at("columnId")) ?? BACKLOG_COLUMN,
    isolation: at("isolation") === "direct" ? "direct" : "worktree",
    baseRef: text(at("baseRef")) ?? "main",
    autoReview: Boolean(at("autoReview")),
    autoCommit: Boolean(at("autoCommit")),
    autoComplete: optional(at("autoComplete"), Boolean),
    dangerouslySkipPermissions: Boolean(at("dangerouslySkipPermissions")),
    effort: EFFORTS.find((effort) => effort === at("effort")) ?? "high",
    model: text(at("model")),
    agent: text(at("agent")),
    skills: texts(at("skills")),
    tools: optional(at("tools"), texts),
    addDirs: optional(at("addDirs"), texts),
    chipId: text(at("chipId")),
    siteId: text(at("siteId")),
    requestMeta: text(at("requestMeta")),
    repos: texts(at("repos")),
    repoBaseRefs: textMap(at("repoBaseRefs")),
    preCommands: texts(at("preCommands")),
    mcps: texts(at("mcps")),
    tags: texts(at("tags")),
    assignee: text(at("assignee")),
    primaryAssigneeUserId: text(at("primaryAssigneeUserId")) ?? number(at("primaryAssigneeUserId")),
    primaryAssigneeName: text(at("primaryAssigneeName")),
    primaryAssigneeSub: text(at("primaryAssigneeSub")),
    notes: text(at("notes")) ?? "",
    dnaExampleUploadId: text(at("dnaExampleUploadId")),
    dnaOutputSlug: text(at("dnaOutputSlug")),
    dnaRepoUrl: text(at("dnaRepoUrl")),
    dnaRepoPath: text(at("dnaRepoPath")),
    dnaSyncClientSlug: text(at("dnaSyncClientSlug")),
    dnaSyncTitle: text(at("dnaSyncTitle")),
    dnaSyncFailure: syncFailure(at("dnaSyncFailure")),
    marrowbyIssueKey: text(at("marrowbyIssueKey")),
    marrowbyIssueTitle: text(at("marrowbyIssueTitle")),
    teamworkTicketId: number(at("teamworkTicketId")),
    teamworkTicketTitle: text(at("teamworkTicketTitle")),
    previewUrl: text(at("previewUrl")),
    previewVersion: number(at("previewVersion")),
    previewPublishedAt: text(at("previewPublishedAt")),
    previewTitle: text(at("previewTitle")),
    previewClientSlug: text(at("previewClientSlug")),
    sourceEmail: sourceEmail(at("sourceEmail")),
    linkedTask: parseLinkedTask(at("linkedTask")),
    inProgressSince: moment(at("inProgressSince")),
    totalTimeMs: number(at("totalTimeMs")) ?? 0,
    createdAt: text(at("createdAt")) ?? "",
    updatedAt: text(at("updatedAt")) ?? "",
    trashedAt: moment(at("trashedAt")),
  } satisfies Card & Record<SharedFieldName, unknown>;
}

/** Returns the fields that the team cloud accepts for a new card. The others must be sent as a change afterwards. */
export function newCardBody(card: Readonly<Card>): Row {
  const body: Row = { skerrow: false };
  for (const name of fieldNames) {
    if (CARD_FIELDS[name].cloud === "new") body[cloudName(name)] = sent(name, card[name]);
  }
  return { ...body, originalPrompt: card.originalPrompt ?? card.prompt, repos: card.repos ?? [] };
}

/** Returns the body for a change of a card in the team cloud. Fields given as empty are cleared, the others stay. */
export function cardChangesBody(patch: Partial<Card>): Row {
  const body: Row = {};
  for (const [name, value] of Object.entries(patch)) {
    body[cloudName(name)] = sent(name, value) ?? null;
    // Also send this field under its own name. Some clouds know it as `yolo` when a card is created, but expect its own
    // name in a change.
    if (name === "dangerouslySkipPermissions") body[name] = value ?? null;
  }
  return body;
}

function cloudName(name: string): string {
  return cardField(name)?.cloudName ?? name;
}

function sent(name: string, value: unknown): unknown {
  return cardField(name)?.isText ? jsonText(value) : value;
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

/** Returns a time in milliseconds, even if the row contains it as the text of a date. Null if there is none. */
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

/** Parses JSON text and returns other values as they are. */
function parsed(value: unknown): unknown {
  return typeof value === "string" ? parseJson(value) : value;
}
