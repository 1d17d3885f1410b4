/*
 * Offers the operations on blueprints as queries and mutations, whose input is checked by a schema
 * before the handler runs. Most handlers go through `withBlueprint`, which passes the store and
 * the blueprint to a callback, and then make one call to the store. Work that goes beyond the
 * store, such as listing, syncing, proposing and finding a build target, is left to functions in
 * other modules. `create` gets the store from the context itself, because there is no blueprint to
 * look up yet.
 */
import { z } from "zod";
import { MAX_BOARDS, MAX_STACK_CHARACTERS } from "../../common/lab/limits.js";
import {
  blueprintBoardSchema,
  blueprintIdSchema,
  customNodeTypeSchema,
  designIdSchema,
  proposalInputSchema,
  writeModeSchema,
} from "../../common/records/blueprint.js";
import { createProcedureKit } from "../lib/procedure-kit.js";
import { findBuildTarget } from "./build-target.js";
import { asRequestError, existingFolder, type LabContext, withBlueprint } from "./context.js";
import { listAllBlueprints, listBlueprints } from "./list-blueprints.js";
import { proposeChange } from "./propose-change.js";
import { convertLegacy, syncBlueprint } from "./sync-blueprint.js";

/**
 * Binds the kit to `LabContext`, which gives `ctx` its type in all the handlers below.
 */
const { router, procedure } = createProcedureKit<LabContext>();

/**
 * Refuses "" but lets " " through, so code behind the schema has to deal with blank text.
 */
const text = z.string().min(1);
/**
 * `folder` and `proposal` are procedures that already have their input, ready for `.query` or
 * `.mutation`. `blueprintId`, `board` and `image` are plain schemas to be extended or nested.
 */
const folder = procedure.input(z.object({ dir: text }));
const blueprintId = z.object({ blueprintId: blueprintIdSchema });
/**
 * Any string passes as a board key. Whether the board exists is decided after the schema.
 */
const board = blueprintId.extend({ boardKey: z.string() });
const proposal = procedure.input(blueprintId.extend({ proposalId: z.string() }));
/**
 * Checks just that both texts aren't empty. Where the file lies, its size and whether it's a link
 * are checked during the sync.
 */
const image = z.object({ boardKey: text, sourcePath: text });

/**
 * The keys are the names that callers use, so renaming one breaks them. Callbacks take `id` from
 * the blueprint that was found, not from the input. Schemas are as loose as the store allows:
 * `rename` accepts " ", for example, and the refusal comes later as a BAD_REQUEST with a readable
 * message.
 */
export const blueprintRouter = router({
  list: folder.query(({ ctx, input }) => listBlueprints(ctx, input)),
  listAll: procedure.query(({ ctx }) => listAllBlueprints(ctx)),
  convertLegacy: folder.mutation(({ ctx, input }) => convertLegacy(ctx, input)),
  get: procedure
    .input(blueprintId)
    .query(({ ctx, input }) => withBlueprint(ctx, input, async (_, blueprint) => blueprint)),
  create: procedure
    .input(z.object({ name: text, dir: text }))
    .mutation(({ ctx, input }) =>
      asRequestError(async () =>
        (await ctx.getBlueprintStore()).create(input.name, await existingFolder(input.dir)),
      ),
    ),
  rename: procedure
    .input(blueprintId.extend({ name: z.string() }))
    .mutation(({ ctx, input }) => withBlueprint(ctx, input, (store, { id }) => store.rename(id, input.name))),
  setLinkedDir: procedure
    .input(blueprintId.extend({ linkedDir: z.string() }))
    .mutation(({ ctx, input: { linkedDir, ...input } }) =>
      withBlueprint(ctx, input, async (store, { id }) => {
        // Blank text skips the check and is stored as "", so "  " leaves the blueprint without a
        // folder. Any other text must name an existing folder. The trimmed text just decides
        // between the two cases, and `existingFolder` gets the text as it was sent.
        const folder = linkedDir.trim() && (await existingFolder(linkedDir));
        return store.setLinkedDir(id, folder);
      }),
    ),
  setStack: procedure
    .input(blueprintId.extend({ stack: z.string().max(MAX_STACK_CHARACTERS), began: z.string().optional() }))
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) => store.setStack(id, input.stack, input.began)),
    ),
  setWriteMode: procedure
    .input(blueprintId.extend({ writeMode: writeModeSchema }))
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) => store.setWriteMode(id, input.writeMode)),
    ),
  remove: procedure.input(blueprintId).mutation(({ ctx, input }) =>
    withBlueprint(ctx, input, async (store, { id }) => {
      // Awaited, so that a failed removal rejects the call instead of answering `ok`.
      await store.remove(id);
      // `as const` makes the type of `ok` the literal `true` instead of `boolean`.
      return { ok: true } as const;
    }),
  ),

  saveBoard: procedure
    .input(
      board.extend({
        board: blueprintBoardSchema,
        expectedUpdatedAt: text.optional(),
        /** The board as the page last received it from the server. */
        began: blueprintBoardSchema.optional(),
      }),
    )
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) =>
        store.saveBoard(id, input.boardKey, input.board, input.expectedUpdatedAt, input.began),
      ),
    ),
  undo: procedure
    .input(board)
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) => store.undoBoard(id, input.boardKey)),
    ),
  redo: procedure
    .input(board)
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) => store.redoBoard(id, input.boardKey)),
    ),
  duplicateNode: procedure
    .input(board.extend({ nodeId: designIdSchema }))
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) => store.duplicateNode(id, input.boardKey, input.nodeId)),
    ),
  deleteBoard: procedure
    .input(board)
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) => store.deleteBoard(id, input.boardKey)),
    ),

  propose: procedure
    .input(blueprintId.extend({ proposal: proposalInputSchema }))
    .mutation(({ ctx, input }) => proposeChange(ctx, input)),
  acceptProposal: proposal.mutation(({ ctx, input }) =>
    withBlueprint(ctx, input, (store, { id }) => store.acceptProposal(id, input.proposalId)),
  ),
  rejectProposal: proposal.mutation(({ ctx, input }) =>
    withBlueprint(ctx, input, (store, { id }) => store.rejectProposal(id, input.proposalId)),
  ),

  createCustomType: procedure
    .input(blueprintId.extend(customNodeTypeSchema.omit({ id: true }).shape))
    .mutation(({ ctx, input: { blueprintId, ...type } }) =>
      withBlueprint(ctx, { blueprintId }, (store, { id }) => store.addCustomType(id, type)),
    ),
  deleteCustomType: procedure
    .input(blueprintId.extend({ customTypeId: z.string() }))
    .mutation(({ ctx, input }) =>
      withBlueprint(ctx, input, (store, { id }) => store.removeCustomType(id, input.customTypeId)),
    ),

  buildTarget: procedure.input(blueprintId).mutation(({ ctx, input }) => findBuildTarget(ctx, input)),
  sync: procedure
    .input(blueprintId.extend({ images: z.array(image).max(MAX_BOARDS).optional() }))
    .mutation(({ ctx, input }) => syncBlueprint(ctx, input)),
});
