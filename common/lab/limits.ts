export const MAX_BLUEPRINTS = 100;

/** These limits apply to each blueprint. */
export const MAX_BOARDS = 100;
export const MAX_CUSTOM_TYPES = 50;
export const MAX_PENDING_PROPOSALS = 20;
export const MAX_STACK_CHARACTERS = 4_000;

/** These limits apply to each board. */
export const MAX_NODES = 200;
export const MAX_EDGES = 400;
/** How many steps can be undone, and redone. */
export const HISTORY_DEPTH = 20;

/** Sizes and distances are in canvas pixels. */
export const NODE_WIDTH = { min: 96, max: 800 } as const;
export const NODE_HEIGHT = { min: 56, max: 600 } as const;
export const MAX_BEND = 4_000;

export const MAX_CONDITION_CHARACTERS = 120;
export const MAX_COPY_NAME_CHARACTERS = 200;
export const MAX_CUSTOM_TYPE_NAME_CHARACTERS = 60;
export const MAX_ICON_CHARACTERS = 40;

/** The longest note of a proposal, and the longest description of a node in it, in characters. */
export const BLUEPRINT_NOTE_MAX = 280;
/** The longest names and labels in a proposal, in characters. */
export const BLUEPRINT_NAME_MAX = 80;

export const MAX_BOARD_IMAGE_BYTES = 10 * 1024 * 1024;
