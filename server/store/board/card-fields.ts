import type { Card, cardSchema } from "../../../common/records/board.js";

export type CardFieldName = keyof typeof cardSchema.shape;

interface CardField {
  /** The field's name in the team cloud, if it differs. */
  cloudName?: string;
  /**
   * "new": the cloud accepts the field for a new card. "later": only for a card that it already has. "own": never,
   * because the cloud has its own value or none.
   */
  cloud: "new" | "later" | "own";
  /** Whether the cloud stores the field as JSON text. */
  isText?: true;
  /** Whether a copy of the card keeps the field. */
  copied?: true;
  /** Whether the page may change the field. */
  page?: true;
}

/**
 * Describes each field of a card. A new field needs a line here and, if the team cloud stores it, one in `cardFromRow`.
 * The compiler checks both.
 */
export const CARD_FIELDS = {
  id: { cloud: "new" },
  title: { cloud: "new", page: true },
  prompt: { cloud: "new", copied: true, page: true },
  originalPrompt: { cloud: "new" },
  columnId: { cloud: "new", page: true },
  isolation: { cloud: "new", copied: true, page: true },
  baseRef: { cloud: "new", copied: true, page: true },
  autoReview: { cloud: "new", copied: true, page: true },
  autoCommit: { cloud: "new", copied: true, page: true },
  autoComplete: { cloud: "new", copied: true },
  dangerouslySkipPermissions: { cloud: "new", cloudName: "yolo", copied: true, page: true },
  effort: { cloud: "new", copied: true, page: true },
  model: { cloud: "new", copied: true, page: true },
  agent: { cloud: "new", copied: true },
  skills: { cloud: "new", copied: true, page: true },
  tools: { cloud: "new", copied: true },
  addDirs: { cloud: "new", copied: true },
  chipId: { cloud: "new", copied: true },
  repos: { cloud: "new", copied: true, page: true },
  repoBaseRefs: { cloud: "new", copied: true, page: true },
  preCommands: { cloud: "new", copied: true, page: true },
  mcps: { cloud: "new", copied: true, page: true },
  tags: { cloud: "new", copied: true, page: true },
  notes: { cloud: "later", copied: true, page: true },
  assignee: { cloud: "new", cloudName: "assignedUser", page: true },
  primaryAssigneeUserId: { cloud: "new" },
  primaryAssigneeName: { cloud: "new" },
  primaryAssigneeSub: { cloud: "later" },
  requestMeta: { cloud: "later" },
  focusSessionId: { cloud: "own" },
  teamworkTicketId: { cloud: "new", copied: true, page: true },
  teamworkTicketTitle: { cloud: "new", copied: true, page: true },
  marrowbyIssueKey: { cloud: "later", page: true },
  marrowbyIssueTitle: { cloud: "later", page: true },
  previewUrl: { cloud: "later", page: true },
  previewPublishedAt: { cloud: "later", page: true },
  previewTitle: { cloud: "later" },
  previewClientSlug: { cloud: "later", page: true },
  previewVersion: { cloud: "later", page: true },
  dnaRepoUrl: { cloud: "later" },
  dnaRepoPath: { cloud: "later" },
  siteId: { cloud: "later" },
  dnaExampleUploadId: { cloud: "later" },
  dnaOutputSlug: { cloud: "later", page: true },
  dnaSyncClientSlug: { cloud: "later" },
  dnaSyncTitle: { cloud: "later" },
  dnaSyncFailure: { cloud: "later" },
  sourceEmail: { cloud: "new", isText: true },
  linkedTask: { cloud: "new", isText: true },
  awaitsCloud: { cloud: "own" },
  totalTimeMs: { cloud: "later" },
  inProgressSince: { cloud: "own" },
  trashedAt: { cloud: "own" },
  createdAt: { cloud: "own" },
  updatedAt: { cloud: "own" },
} as const satisfies Record<CardFieldName, CardField>;

type Fields = typeof CARD_FIELDS;
export type PageFieldName = {
  [Name in CardFieldName]: Fields[Name] extends { page: true } ? Name : never;
}[CardFieldName];

/**
 * The fields that the team cloud stores. `cardFromRow` must read all of them, otherwise they would vanish from shared
 * cards.
 */
export type SharedFieldName = {
  [Name in CardFieldName]: Fields[Name] extends { cloud: "own" } ? never : Name;
}[CardFieldName];

export type PageChanges = { [Name in PageFieldName]?: Card[Name] };

const fields = new Map<string, CardField>(Object.entries(CARD_FIELDS));

export const fieldNames = Object.keys(CARD_FIELDS).filter(isCardField);

function isCardField(name: string): name is CardFieldName {
  return fields.has(name);
}

/**
 * Returns the description of a card's field. Undefined if the field is unknown, for example because a newer version has
 * written it.
 */
export function cardField(name: string): CardField | undefined {
  return fields.get(name);
}

/** Returns the fields that a copy of a card keeps. */
export function copiedFields(card: Partial<Card>): Partial<Card> {
  return Object.fromEntries(Object.entries(card).filter(([name]) => cardField(name)?.copied));
}

/**
 * Returns the filled fields that the team cloud accepts only for a card that it already has. Includes fields that this
 * version doesn't know.
 */
export function laterFields(card: Partial<Card>): Partial<Card> {
  const isLater = ([name, value]: [string, unknown]) =>
    isFilled(value) && (cardField(name)?.cloud ?? "later") === "later";
  return Object.fromEntries(Object.entries(card).filter(isLater));
}

export function isFilled(value: unknown): boolean {
  return Array.isArray(value) ? value.length > 0 : Boolean(value);
}
