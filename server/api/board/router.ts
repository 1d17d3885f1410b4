/*
 * Binds the names that clients call to the functions that do the work, and puts them together in
 * one router. Each entry is a thin layer: a schema checks the input, where there is any, and the
 * handler passes it on, with the request's context if the function needs it. Reads are declared as
 * queries and changes as mutations. The groups are for readers only, because `boardRouter` spreads
 * them into a single flat list of names. Rules about cards, such as when one may be moved or
 * deleted, belong in the called functions, since the schemas see only the shape of the input.
 */
import { z } from "zod";
import { findTrashWork } from "../../agents/cards/delete-card.js";
import { publishPreview } from "../../sites/publish/publish-preview.js";
import { listRepoDesigns } from "../../sites/repo/repo-designs.js";
import { resolveFeedbackCard } from "../../sites/reviews/resolve-card.js";
import { listDnas, listShowcaseSlugs } from "../../sites/showcase/showcase.js";
import { differsFromPublished, hasUnpublishedChange } from "../../sites/updates/unpublished-change.js";
import { projectSlug } from "../../store/projects/project-slug.js";
import { procedure, router } from "../procedures.js";
import { agentCreateCards } from "./agent-create-cards.js";
import { listAvailableCommands, listAvailableMcps, listAvailableSkills } from "./agent-lists.js";
import { agentCardStatus } from "./agent-status.js";
import {
  agentAddDependency,
  agentAddNote,
  agentCompleteCard,
  agentRunEnd,
  agentRunStart,
  agentStartCard,
} from "./agent-work.js";
import { buildTasks, buildTasksState, enhancePrompt } from "./build-tasks.js";
import {
  cardAssets,
  deleteCard,
  duplicateCard,
  emptyTrash,
  getCard,
  getCards,
  moveCard,
  reorderCards,
  setPrimaryAssignee,
  trashCard,
  updateCard,
} from "./cards.js";
import {
  addColumn,
  addDependency,
  getColumns,
  getDependencies,
  removeColumn,
  removeDependency,
  renameColumn,
  reorderColumns,
} from "./columns.js";
import { createCard } from "./create-card.js";
import {
  addShowcaseEntry,
  regenerateShowcase,
  removeShowcaseEntries,
  resyncDnaRepo,
  setClientHidden,
  updateClientAliases,
  versionOfNextDesign,
} from "./designs.js";
import { explainToAgent } from "./explain-to-agent.js";
import * as inputs from "./inputs.js";
import { cardMoveRefusal, moveCards } from "./move-cards.js";
import {
  addComment,
  allComments,
  cardActivity,
  deleteComment,
  findCardById,
  listComments,
  removeFromCloud,
} from "./team-cloud.js";
import { createTaskOnRequest } from "./teamwork-task.js";

/**
 * Taken out by name because many procedures below extend these two schemas with fields of their
 * own, for example `card` with `toColumnId` for `moveCard`.
 */
const { card, project } = inputs;
/**
 * Starting points for procedures that need no more than the project or the card. An entry built on
 * them just adds `query` or `mutation`. One that needs another field has to start from `procedure`
 * with an extended schema.
 */
const inProject = procedure.input(project);
const ofCard = procedure.input(card);

/**
 * The procedures that agents call through their board tools. `explainToAgent` rewrites error messages that are written
 * for the page's user.
 */
const agentProcedures = {
  agentCreateCards: procedure
    .input(inputs.agentCreation)
    .mutation(({ ctx, input }) => explainToAgent(ctx, input, agentCreateCards(ctx, input))),
  agentCardStatus: procedure
    .input(inputs.agentSession)
    .query(({ ctx, input }) => explainToAgent(ctx, input, agentCardStatus(ctx, input))),
  agentAddDependency: procedure
    .input(inputs.agentDependency)
    .mutation(({ ctx, input }) => explainToAgent(ctx, input, agentAddDependency(ctx, input))),
  agentStartCard: procedure
    .input(inputs.agentCard)
    .mutation(({ ctx, input }) => explainToAgent(ctx, input, agentStartCard(ctx, input))),
  agentCompleteCard: procedure
    .input(inputs.agentCard)
    .mutation(({ ctx, input }) => explainToAgent(ctx, input, agentCompleteCard(ctx, input))),
  agentRunStart: procedure
    .input(inputs.agentRunStart)
    .mutation(({ ctx, input }) => explainToAgent(ctx, input, agentRunStart(ctx, input))),
  agentRunEnd: procedure
    .input(inputs.agentRunEnd)
    .mutation(({ ctx, input }) => explainToAgent(ctx, input, agentRunEnd(ctx, input))),
  agentAddNote: procedure
    .input(inputs.agentNote)
    .mutation(({ ctx, input }) => explainToAgent(ctx, input, agentAddNote(ctx, input))),
};

/**
 * Columns and the dependencies between cards, both addressed within a project. The schemas check
 * types only: a column id that doesn't exist, an empty title or a fractional `position` gets past
 * them, so the called functions have to cope with these. `addDependency` and `removeDependency`
 * share one schema, so the same pair of cards that created a dependency also removes it.
 */
const columnProcedures = {
  getColumns: inProject.query(({ ctx, input }) => getColumns(ctx, input)),
  addColumn: procedure
    .input(project.extend({ title: z.string(), position: z.number() }))
    .mutation(({ ctx, input }) => addColumn(ctx, input)),
  removeColumn: procedure
    .input(project.extend({ columnId: z.string() }))
    .mutation(({ ctx, input }) => removeColumn(ctx, input)),
  renameColumn: procedure
    .input(project.extend({ columnId: z.string(), newTitle: z.string() }))
    .mutation(({ ctx, input }) => renameColumn(ctx, input)),
  reorderColumns: procedure
    .input(project.extend({ columnIds: z.array(z.string()) }))
    .mutation(({ ctx, input }) => reorderColumns(ctx, input)),
  getDependencies: inProject.query(({ ctx, input }) => getDependencies(ctx, input)),
  addDependency: procedure.input(inputs.cardPair).mutation(({ ctx, input }) => addDependency(ctx, input)),
  removeDependency: procedure
    .input(inputs.cardPair)
    .mutation(({ ctx, input }) => removeDependency(ctx, input)),
};

/**
 * Two moves are easy to confuse here: `moveCard` changes the column within a project, while
 * `moveCards` takes a list of cards to another project and gives them new ids. `cardMoveRefusal`
 * only informs the page beforehand. `moveCards` asks the same question again for each card under
 * its lock, because an agent may have started in between. Some names differ from the function
 * behind them, such as `removeFromVoxbury` and `removeFromCloud`, or `trashWork` and
 * `findTrashWork`. Clients depend on the key, so renaming the function is harmless, but renaming
 * the key is not.
 */
const cardProcedures = {
  getCards: procedure.input(inputs.cardQuery).query(({ ctx, input }) => getCards(ctx, input)),
  getCard: ofCard.query(({ ctx, input }) => getCard(ctx, input)),
  findCardById: procedure
    .input(z.object({ query: z.string() }))
    .query(({ ctx, input }) => findCardById(ctx, input)),
  cardAssets: ofCard.query(({ input }) => cardAssets(input)),
  createCard: procedure.input(inputs.cardCreation).mutation(({ ctx, input }) => createCard(ctx, input)),
  updateCard: procedure.input(inputs.cardUpdate).mutation(({ ctx, input }) => updateCard(ctx, input)),
  setPrimaryAssignee: procedure
    .input(inputs.primaryAssignee)
    .mutation(({ ctx, input }) => setPrimaryAssignee(ctx, input)),
  duplicateCard: ofCard.mutation(({ ctx, input }) => duplicateCard(ctx, input)),
  deleteCard: ofCard.mutation(({ ctx, input }) => deleteCard(ctx, input)),
  trashCard: ofCard.mutation(({ ctx, input }) => trashCard(ctx, input)),
  emptyTrash: inProject.mutation(({ ctx, input }) => emptyTrash(ctx, input)),
  trashWork: inProject.query(({ ctx, input }) => findTrashWork(ctx, input)),
  reorderCards: procedure
    .input(project.extend({ columnId: z.string(), cardIds: z.array(z.string()) }))
    .mutation(({ ctx, input }) => reorderCards(ctx, input)),
  moveCard: procedure
    .input(card.extend({ toColumnId: z.string() }))
    .mutation(({ ctx, input }) => moveCard(ctx, input)),
  cardMoveRefusal: ofCard.query(({ ctx, input }) => cardMoveRefusal(ctx, input)),
  moveCards: procedure.input(inputs.cardMoves).mutation(({ ctx, input }) => moveCards(ctx, input)),
  removeFromVoxbury: ofCard.mutation(({ ctx, input }) => removeFromCloud(ctx, input)),
  syncCardToTeamwork: ofCard.mutation(({ ctx, input }) => createTaskOnRequest(ctx, input)),
  resolveFeedbackCard: ofCard.mutation(({ ctx, input }) => resolveFeedbackCard(ctx, input)),
  buildTasks: procedure.input(inputs.transcript).mutation(({ ctx, input }) => buildTasks(ctx, input)),
  buildTasksState: procedure
    .input(z.object({ run: z.string() }))
    .query(({ input }) => buildTasksState(input)),
};

/**
 * The input of `allComments` is optional as a whole, and so is its `limit`, so the function must
 * handle `undefined` for both. A limit of 500 passes, while 0, 501 and 2.5 are rejected. A
 * comment's `body` needs at least one character, but a single space is enough for the schema.
 * `moveCards` calls `addComment` and `deleteComment` directly, so these input checks don't apply
 * to the comments that it copies.
 */
const commentProcedures = {
  allComments: procedure
    .input(z.object({ limit: z.number().int().min(1).max(500).optional() }).optional())
    .query(({ ctx, input }) => allComments(ctx, input)),
  listComments: ofCard.query(({ ctx, input }) => listComments(ctx, input)),
  addComment: procedure
    .input(card.extend({ body: z.string().min(1), authorName: z.string().optional() }))
    .mutation(({ ctx, input }) => addComment(ctx, input)),
  deleteComment: procedure
    .input(card.extend({ commentId: z.number().int() }))
    .mutation(({ ctx, input }) => deleteComment(ctx, input)),
  cardActivity: ofCard.query(({ ctx, input }) => cardActivity(ctx, input)),
};

/** The procedures that only the form for new cards needs. */
const formProcedures = {
  listAvailableCommands: inProject.query(({ ctx, input }) => listAvailableCommands(ctx, input)),
  listAvailableMcps: inProject.query(({ ctx, input }) => listAvailableMcps(ctx, input)),
  listAvailableSkills: inProject.query(({ ctx, input }) => listAvailableSkills(ctx, input)),
  enhancePrompt: procedure
    .input(
      z.object({ rawPrompt: z.string().min(1), title: z.string().optional(), slug: projectSlug.optional() }),
    )
    .mutation(({ ctx, input }) => enhancePrompt(ctx, input)),
};

/**
 * Maps a string to a string, with no limit on the keys, and an empty object passes. It serves for
 * both `aliases` and `began` below, so a stricter rule here would affect both.
 */
const clientNames = z.record(z.string(), z.string());

/**
 * Designs and the showcase are not tied to a single board, so most of these procedures take no
 * project or card. Several take no input at all. `setClientHidden` and `updateClientAliases` are
 * called without the context, so they can't reach the registry or the boards through it. An empty
 * `urls` list is rejected by the schema, before `removeShowcaseEntries` runs.
 */
const designProcedures = {
  publishPreview: procedure
    .input(inputs.publication)
    .mutation(({ ctx, input }) => publishPreview(ctx, input)),
  hasUnpublishedChange: procedure
    .input(inputs.card)
    .query(({ ctx, input }) => hasUnpublishedChange(ctx, input)),
  differsFromPublished: procedure
    .input(inputs.card)
    .query(({ ctx, input }) => differsFromPublished(ctx, input)),
  resyncDnaRepo: procedure.mutation(({ ctx }) => resyncDnaRepo(ctx)),
  dnaDesigns: procedure.query(() => listRepoDesigns()),
  listDnas: procedure.query(({ ctx }) => listDnas(ctx)),
  listShowcaseSlugs: procedure.query(({ ctx }) => listShowcaseSlugs(ctx)),
  nextClientVersion: procedure
    .input(z.object({ clientSlug: z.string().min(1) }))
    .query(({ ctx, input }) => versionOfNextDesign(ctx, input)),
  addShowcaseEntry: procedure
    .input(inputs.showcaseEntry)
    .mutation(({ ctx, input }) => addShowcaseEntry(ctx, input)),
  regenerateShowcase: procedure.mutation(({ ctx }) => regenerateShowcase(ctx)),
  removeShowcaseEntries: procedure
    .input(z.object({ urls: z.array(z.string()).min(1) }))
    .mutation(({ ctx, input }) => removeShowcaseEntries(ctx, input)),
  setClientHidden: procedure
    .input(z.object({ key: z.string().min(1), hidden: z.boolean() }))
    .mutation(({ input }) => setClientHidden(input)),
  updateClientAliases: procedure
    .input(z.object({ aliases: clientNames, began: clientNames.optional() }))
    .mutation(({ input }) => updateClientAliases(input)),
};

/**
 * A name must be unique across all six groups. If two groups had the same key, the later spread
 * would silently replace the earlier one, and calls would reach the wrong function. A new group
 * has no effect until it is spread here.
 */
export const boardRouter = router({
  ...agentProcedures,
  ...columnProcedures,
  ...cardProcedures,
  ...commentProcedures,
  ...formProcedures,
  ...designProcedures,
});
