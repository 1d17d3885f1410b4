/**
 * Shown if the export of the redirects is missing. Only that file has the ids that the site needs to import the
 * corrections.
 */
export const NO_RANK_MATH_EXPORT =
  "Add the site's Rank Math export. It carries the ids that the corrections are merged into.";

/** An item keeps only this many of the rows that a person has to check, because a shop can have thousands. */
export const SHOWN_REVIEW_ROWS = 60;

/** The most dead addresses that one run accepts. */
export const MAX_DEAD_URLS = 20_000;
