/** In characters, for the fields of the page and what the server takes. */
export const MAX_ITEM_TITLE = 200;
export const MAX_PROJECT_NAME = 120;
export const MAX_CHIP_QUESTION = 4_000;
export const MAX_SITE_NAME = 100;
export const MAX_TIME_DESCRIPTION = 2_000;
export const MAX_BRANCH_NAME = 255;
export const MAX_WORKTREE_NAME = 200;
/** For what somebody enters to sign a step of going live off. */
export const MAX_SIGN_OFF_TEXT = 200;
/** A relaunch may bring thousands of redirects. */
export const MAX_SIGN_OFF_LIST = 200_000;
