import type { ShowcaseHistory } from "./history-rules.js";

/** Whether the team's gallery must be checked again after an upload, and what this process uploaded last. */
export const galleryCheck: { isDue: boolean; uploaded: ShowcaseHistory | null } = {
  isDue: false,
  uploaded: null,
};
