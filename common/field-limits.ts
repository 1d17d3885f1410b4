/** In characters, for the fields of the page and what the server takes. */
export const MAX_ITEM_TITLE = 200;
export const MAX_PROJECT_NAME = 120;
export const MAX_CHIP_QUESTION = 4_000;
export const MAX_SITE_NAME = 100;
