/** The longest texts that the page's fields and the server accept, in characters. */
export const MAX_ITEM_TITLE = 200;
export const MAX_PROJECT_NAME = 120;
export const MAX_CHIP_QUESTION = 4_000;
export const MAX_SITE_NAME = 100;
export const MAX_TIME_DESCRIPTION = 2_000;
export const MAX_BRANCH_NAME = 255;
export const MAX_WORKTREE_NAME = 200;
/** For short texts that confirm a step of a deploy, such as who received a test e-mail. */
export const MAX_SIGN_OFF_TEXT = 200;
/** For lists that confirm a step of a deploy. A relaunch can have thousands of redirects. */
export const MAX_SIGN_OFF_LIST = 200_000;
