import type { Card } from "../../../common/records/board.js";

/** What the cloud takes for a card only when it is there. */
const LATER_FIELDS = [
  "notes",
  "requestMeta",
  "siteId",
  "primaryAssigneeSub",
  "marrowbyIssueKey",
  "marrowbyIssueTitle",
  "previewUrl",
  "previewPublishedAt",
  "previewTitle",
  "previewClientSlug",
  "previewVersion",
  "dnaRepoUrl",
  "dnaRepoPath",
  "dnaExampleUploadId",
  "dnaOutputSlug",
  "dnaSyncClientSlug",
  "dnaSyncTitle",
  "dnaSyncFailure",
  "totalTimeMs",
] as const satisfies readonly (keyof Card)[];

/** What changes with a card's column. */
const COLUMN_FIELDS = ["inProgressSince", "trashedAt"] as const satisfies readonly (keyof Card)[];

const FIRST_FIELDS = [
  "title",
  "prompt",
  "originalPrompt",
  "columnId",
  "isolation",
  "baseRef",
  "autoReview",
  "autoCommit",
  "autoComplete",
  "dangerouslySkipPermissions",
  "effort",
  "model",
  "agent",
  "skills",
  "tools",
  "addDirs",
  "chipId",
  "repos",
  "repoBaseRefs",
  "preCommands",
  "mcps",
  "tags",
  "assignee",
  "primaryAssigneeUserId",
  "primaryAssigneeName",
  "teamworkTicketId",
  "teamworkTicketTitle",
  "sourceEmail",
  "linkedTask",
] as const satisfies readonly (keyof Card)[];

/**
 * What has to be told to the cloud, so that it has all that this card has here. The cloud's own words stay, unless the
 * card was changed here since.
 */
export function differencesOf(card: Readonly<Card>, there: Readonly<Card>, isNew: boolean): Partial<Card> {
  const isLacking = (name: keyof Card) => isFilled(card[name]) && !isFilled(there[name]);
  const isOther = (name: keyof Card) =>
    card[name] !== undefined &&
    (isFilled(card[name]) || isFilled(there[name])) &&
    JSON.stringify(card[name]) !== JSON.stringify(there[name]);
  const isNewerHere = !isNew && Date.parse(card.updatedAt) > Date.parse(there.updatedAt);
  const names = isNewerHere
    ? [...FIRST_FIELDS, ...LATER_FIELDS, ...COLUMN_FIELDS].filter(isOther)
    : [...LATER_FIELDS, ...(isNew ? COLUMN_FIELDS : [])].filter(isLacking);
  return Object.fromEntries(names.map((name) => [name, card[name]]));
}

function isFilled(value: unknown): boolean {
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}
