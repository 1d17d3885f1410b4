import { z } from "zod";
import { BENT_TOO_FAR, NAMELESS } from "../lab/check-board.js";
import {
  BLUEPRINT_NAME_MAX,
  BLUEPRINT_NOTE_MAX,
  HISTORY_DEPTH,
  MAX_BEND,
  MAX_CONDITION_CHARACTERS,
  MAX_CUSTOM_TYPE_NAME_CHARACTERS,
  MAX_CUSTOM_TYPES,
  MAX_ICON_CHARACTERS,
  MAX_STACK_CHARACTERS,
  NODE_HEIGHT,
  NODE_WIDTH,
} from "../lab/limits.js";
import { type BlueprintNodeType, isNodeType } from "../lab/node-types.js";
import {
  BLUEPRINT_COLORS,
  BLUEPRINT_DOMAINS,
  BLUEPRINT_SHAPES,
  EDGE_ARROWS,
  EDGE_SHAPES,
  LINE_STYLES,
  NODE_SIDES,
} from "../lab/vocabulary.js";

const name = z.string().min(1);
const color = z.enum(BLUEPRINT_COLORS);
const nodeType = z.custom<BlueprintNodeType>(isNodeType, "Unknown node type");
const condition = z.string().max(MAX_CONDITION_CHARACTERS).default("");

/**
 * The id also names a file, so only this form is allowed. Don't use the schema library's own check, because it rejects
 * some existing ids.
 */
export const blueprintIdSchema = z
  .string()
  .regex(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/, "Invalid blueprint id");

/** The ids of nodes and boards. "__proto__" isn't allowed, because a board with that key would be lost silently. */
export const designIdSchema = z
  .string()
  .regex(/^(?!__proto__$)[A-Za-z0-9_-]{1,64}$/, "Invalid design identifier");

export const blueprintNodeSchema = z.object({
  /** Also the key of the board that shows the inside of this node, if there is one. */
  id: designIdSchema,
  type: nodeType,
  /** Names the kind of a node whose type is "custom". */
  customType: z.string().optional(),
  customTypeId: z.string().optional(),
  name: z.string().min(1, NAMELESS),
  description: z.string().default(""),
  x: z.number(),
  y: z.number(),
  w: z.number().min(NODE_WIDTH.min).max(NODE_WIDTH.max).optional(),
  h: z.number().min(NODE_HEIGHT.min).max(NODE_HEIGHT.max).optional(),
  textAlign: z.enum(["left", "center", "right"]).optional(),
});
export type BlueprintNode = z.infer<typeof blueprintNodeSchema>;

const edgeEnd = z.object({ nodeId: z.string(), handle: z.enum(NODE_SIDES) });

const bendOffset = z.number().min(-MAX_BEND, BENT_TOO_FAR).max(MAX_BEND, BENT_TOO_FAR);

export const blueprintEdgeSchema = z.object({
  id: z.string(),
  source: edgeEnd,
  target: edgeEnd,
  label: z.string().default(""),
  arrow: z.enum(EDGE_ARROWS).default("forward"),
  lineStyle: z.enum(LINE_STYLES).default("solid"),
  shape: z.enum(EDGE_SHAPES).default("curved"),
  /** How far the middle of the line is moved from the middle between both ends. Null for the default path. */
  bend: z.object({ dx: bendOffset, dy: bendOffset }).nullable().default(null),
  color: color.nullable().default(null),
  /** When the connection applies. */
  condition,
});
export type BlueprintEdge = z.infer<typeof blueprintEdgeSchema>;

export const blueprintBoardSchema = z.object({
  nodes: z.array(blueprintNodeSchema).default([]),
  edges: z.array(blueprintEdgeSchema).default([]),
});
export type BlueprintBoard = z.infer<typeof blueprintBoardSchema>;

const boardMap = z.record(designIdSchema, blueprintBoardSchema).default({});

/** A step that can be undone or redone. */
export const boardSnapshotSchema = z.object({
  board: blueprintBoardSchema,
  /** The inner boards that were removed by the change. */
  pruned: boardMap,
  at: z.string(),
});
export type BoardSnapshot = z.infer<typeof boardSnapshotSchema>;

const history = z.record(designIdSchema, z.array(boardSnapshotSchema).max(HISTORY_DEPTH)).default({});

/** A type of node that the user has defined. */
export const customNodeTypeSchema = z.object({
  id: z.string(),
  name: z.string().min(1).max(MAX_CUSTOM_TYPE_NAME_CHARACTERS),
  description: z.string().default(""),
  icon: z.string().min(1).max(MAX_ICON_CHARACTERS),
  color,
  shape: z.enum(BLUEPRINT_SHAPES),
  domain: z.enum(BLUEPRINT_DOMAINS),
});
export type CustomNodeType = z.infer<typeof customNodeTypeSchema>;

const proposedName = z.string().min(1).max(BLUEPRINT_NAME_MAX);

/** A proposal as an agent sends it. */
export const proposalInputSchema = z.object({
  boardKey: name,
  note: z.string().max(BLUEPRINT_NOTE_MAX).default(""),
  addNodes: z
    .array(
      z.object({
        /** The name that the proposal's own connections use for the new node. */
        ref: designIdSchema,
        type: nodeType,
        name: proposedName,
        description: z.string().max(BLUEPRINT_NOTE_MAX).default(""),
      }),
    )
    .default([]),
  addEdges: z
    .array(
      z.object({
        /** The id of a node on the board, or a `ref`. */
        from: z.string(),
        to: z.string(),
        label: z.string().max(BLUEPRINT_NAME_MAX).default(""),
        condition,
      }),
    )
    .default([]),
  removeNodeIds: z.array(z.string()).default([]),
  removeEdgeIds: z.array(z.string()).default([]),
  renames: z.array(z.object({ nodeId: z.string(), name: proposedName })).default([]),
});
export type ProposalInput = z.infer<typeof proposalInputSchema>;

/** A change to one board that an agent has proposed. It waits for the user. */
export const blueprintProposalSchema = z.object({
  id: z.string(),
  ...proposalInputSchema.shape,
  createdAt: z.string(),
});
export type BlueprintProposal = z.infer<typeof blueprintProposalSchema>;

/** "propose": changes by agents wait for the user. "direct": they are applied at once. */
export const writeModeSchema = z.enum(["propose", "direct"]);
export type WriteMode = z.infer<typeof writeModeSchema>;

/** An architecture map. The screens call it a Lab. */
export const blueprintSchema = z.object({
  id: blueprintIdSchema,
  name,
  /** The folder of the system that the blueprint describes. */
  linkedDir: name,
  /** One technology per line. */
  stack: z.string().max(MAX_STACK_CHARACTERS).default(""),
  /**
   * The top board has the key "root". Any other board shows the inside of a node, and has that node's id as its key.
   */
  boards: boardMap,
  /** The steps of each board, with the oldest one first. */
  undo: history,
  redo: history,
  customTypes: z.array(customNodeTypeSchema).max(MAX_CUSTOM_TYPES).default([]),
  writeMode: writeModeSchema.default("propose"),
  /** The oldest one first. */
  proposals: z.array(blueprintProposalSchema).default([]),
  /** The name of the blueprint's files in the repository, without extension. Never changes once it is set. */
  syncSlug: z.string().nullable().default(null),
  createdAt: z.string(),
  updatedAt: z.string(),
  /**
   * When anything except the waiting proposals last changed. If absent, `updatedAt` counts. A page may save a board if
   * it has read the blueprint since then.
   */
  changedAt: z.string().optional(),
});
export type Blueprint = z.infer<typeof blueprintSchema>;
