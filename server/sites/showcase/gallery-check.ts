import type { ShowcaseHistory } from "./history-rules.js";

/** Set when this process has uploaded the team's gallery, until it has been checked once more. */
export const galleryCheck: { isDue: boolean; uploaded: ShowcaseHistory | null } = {
  isDue: false,
  uploaded: null,
};
