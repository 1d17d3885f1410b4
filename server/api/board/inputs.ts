/*
 * Describes with zod what the board's requests must contain. Schemas build on each other:
 * `project` carries the slug, `card` adds a card id, `agentSession` a session, and `agentCard` has
 * all three. Settings shared by creating cards, changing them and the defaults of a transcript are
 * spread in from `work`. Texts that agents write are trimmed and limited in length, while many
 * texts from the page may be empty or of any length. Keys that a schema doesn't name are dropped,
 * not refused.
 */
import { z } from "zod";
import { AGENT_LIMITS } from "../../../common/agent-limits.js";
import { isDesignSlug } from "../../../common/designs/slugs.js";
import { isPlainName } from "../../../common/plain-name.js";
import {
  effortSchema,
  isolationSchema,
  linkedTaskSchema,
  sourceEmailSchema,
} from "../../../common/records/board.js";
import { TICKET_KEY_PATTERN } from "../../../common/tickets.js";
import type { PageFieldName } from "../../store/board/card-fields.js";
import { projectSlug } from "../../store/projects/project-slug.js";

/**
 * An empty string passes, so whoever reads such a field must tell empty from missing.
 */
const text = z.string().optional();
const texts = z.array(z.string()).optional();
const flag = z.boolean().optional();
/**
 * Fractions and negative numbers pass, too.
 */
const number = z.number().optional();

/** Must be a plain name, because it is used in file names and URLs. */
export const cardId = z.string().refine(isPlainName, "That is not the id of a card.");

export const project = z.object({ slug: projectSlug });
export const card = project.extend({ cardId });
export const cardPair = project.extend({ fromCardId: cardId, toCardId: cardId });

/**
 * Not held to the rules of a card id, although it equals that id when the session works on a card.
 */
const session = z.string().min(1).max(200);
export const agentSession = project.extend({ session });
export const agentCard = agentSession.extend({ cardId });

/**
 * Trims before it measures, so blank text is refused and outer spaces don't count: with a maximum
 * of 5, " abcde " passes as "abcde".
 */
const trimmed = (max: number) => z.string().trim().min(1).max(max);
/**
 * Takes capitals only, and the digits must follow the last hyphen: "ACME-42" passes, "acme-42" and
 * "ACME42" don't.
 */
const agentIssueKey = z
  .string()
  .regex(/^[A-Z][A-Z0-9]*(?:-[A-Z0-9]+)*-\d+$/, "A Marrowby ticket key looks like ACME-SHOP-42");

/**
 * An agent chooses only title, prompt and ticket for each card. Settings such as
 * `dangerouslySkipPermissions` would be dropped here.
 */
export const agentCreation = agentSession.extend({
  cards: z
    .array(
      z.object({
        title: trimmed(AGENT_LIMITS.title),
        prompt: trimmed(AGENT_LIMITS.prompt),
        marrowbyIssueKey: agentIssueKey.optional(),
      }),
    )
    .min(1)
    .max(AGENT_LIMITS.cardsPerCall),
  baseRef: trimmed(AGENT_LIMITS.baseRef).optional(),
  ownCard: cardId.optional(),
});
export const agentDependency = agentCard.extend({ after: cardId });
export const agentRunStart = agentCard.extend({ agent: trimmed(AGENT_LIMITS.agent).optional() });
export const agentRunEnd = agentCard.extend({
  description: trimmed(AGENT_LIMITS.runDescription).optional(),
  tagIds: z.array(z.number().int().positive()).max(AGENT_LIMITS.tagIds).optional(),
});
/**
 * Extends `card`, not `agentCard`, so a note carries no session.
 */
export const agentNote = card.extend({ text: trimmed(AGENT_LIMITS.note) });

/** The fields that all requests for creating or changing cards have in common. */
const work = {
  autoReview: flag,
  autoCommit: flag,
  dangerouslySkipPermissions: flag,
  effort: effortSchema.optional(),
  model: text,
  repos: texts,
  skills: texts,
  preCommands: texts,
  mcps: texts,
};

/**
 * For new cards only. A change accepts any text of up to 60 characters as the ticket key, even an
 * empty one.
 */
const issueKey = z.string().max(60).regex(TICKET_KEY_PATTERN, "That is not a ticket key.");
const issueTitle = z.string().max(255).optional();

/**
 * Title, prompt, column and isolation must be sent, but the three texts may be empty.
 */
export const cardCreation = project.extend({
  title: z.string(),
  prompt: z.string(),
  columnId: z.string(),
  isolation: isolationSchema,
  /** The branch that the card starts from. Empty if the user hasn't chosen one. The server then chooses it. */
  baseRef: text,
  ...work,
  agent: text,
  repoBaseRefs: z.record(z.string(), z.string()).optional(),
  assignee: text,
  tags: texts,
  teamworkTicketId: number,
  teamworkTicketTitle: text,
  primaryAssigneeUserId: number,
  primaryAssigneeName: text,
  sourceEmail: sourceEmailSchema.optional(),
  linkedTask: linkedTaskSchema.pick({ provider: true, id: true, url: true, title: true }).optional(),
  wish: z.string().min(1).max(100).optional(),
  startingNow: flag,
  marrowbyIssueKey: issueKey.optional(),
  marrowbyIssueTitle: issueTitle,
  marrowbyNewIssue: flag,
  marrowbyProjectKey: issueKey.optional(),
});

/**
 * Every field is optional, so a request names only what it changes. `satisfies` makes the compiler
 * report a page field that is missing here or unknown there, yet keeps the exact type of each
 * schema. `agent` can be set on creation but not here.
 */
const changes = {
  title: text,
  prompt: text,
  columnId: text,
  isolation: isolationSchema.optional(),
  baseRef: text,
  repoBaseRefs: z.record(z.string(), z.string()).optional(),
  ...work,
  assignee: text,
  tags: texts,
  notes: text,
  previewUrl: text,
  previewVersion: number,
  previewPublishedAt: text,
  previewClientSlug: text,
  dnaOutputSlug: z.string().refine(isDesignSlug, "not a build folder slug").optional(),
  teamworkTicketId: number,
  teamworkTicketTitle: text,
  marrowbyIssueKey: z.string().max(60).optional(),
  marrowbyIssueTitle: issueTitle,
} satisfies Record<PageFieldName, z.ZodType>;

/**
 * The texts before the edit. `splitTyped` leaves a text without its earlier version among the
 * ordinary changes, so it isn't merged.
 */
const cardTexts = z.object({ title: text, prompt: text, notes: text }).optional();

/** A page that was opened before an update sends a single text instead of a list. */
const sentTexts = z.union([z.string().transform((only) => [only]), z.array(z.string())]).optional();

/**
 * `updates` holds the new values, while `began` and `sent` give merging its starting points. A
 * single sent text "a" comes out as ["a"], so later code sees only lists.
 */
export const cardUpdate = card.extend({
  updates: z.object(changes),
  notesBase: text,
  began: cardTexts,
  sent: z.object({ title: sentTexts, prompt: sentTexts, notes: sentTexts }).optional(),
});

/**
 * Both keys must be present. Null is accepted as a value, but leaving a key out is refused.
 */
export const primaryAssignee = card.extend({ userId: z.number().nullable(), name: z.string().nullable() });

/**
 * A limit of 0 is refused; a query without a limit leaves the key out.
 */
export const cardQuery = project.extend({
  columnId: text,
  excludeColumns: texts,
  limit: z.number().int().positive().optional(),
});

/**
 * Names two projects, so it doesn't extend `project`. The list needs at least one id, and repeated
 * ids pass.
 */
export const cardMoves = z.object({
  sourceSlug: projectSlug,
  destSlug: projectSlug,
  cardIds: z.array(cardId).min(1),
});

/**
 * If `tasks` is sent, it must hold at least one; an empty list is refused, not treated as missing.
 */
export const transcript = project.extend({
  run: text,
  transcript: z.string().min(1),
  context: text,
  defaults: z
    .object({
      isolation: isolationSchema.optional(),
      baseRef: text,
      ...work,
      agent: text,
      numberPrefix: flag,
      timestampSuffix: flag,
    })
    .optional(),
  tasks: z
    .array(z.object({ title: z.string(), prompt: z.string() }))
    .min(1)
    .optional(),
});

/**
 * The password may be null as well as missing, and the two stay distinct after parsing.
 */
export const publication = card.extend({
  previewTitle: text,
  mode: z.enum(["new", "replace"]).optional(),
  source: z.enum(["worktree", "repo"]).optional(),
  clientSlug: text,
  clientName: text,
  reviewPassword: z.string().nullish(),
  author: text,
  publishWithoutRepo: flag,
});

export const showcaseEntry = z.object({
  url: z.url(),
  version: z.number().int().positive().optional(),
  name: text,
  type: z.enum(["dna", "site"]).optional(),
  thumbnailUrl: z.url().optional(),
});
