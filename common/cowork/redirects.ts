/** Only this file can be given back to the site, since its rows carry the ids. */
export const NO_RANK_MATH_EXPORT =
  "Add the site's Rank Math export. It carries the ids that the corrections are merged into.";

/** The item keeps so many of the rows that need a person; a shop can have thousands. */
export const SHOWN_REVIEW_ROWS = 60;

/** How many dead addresses one run takes. */
export const MAX_DEAD_URLS = 20_000;
