/** Shown above findings that ordinary work never leaves in a folder. */
export const RARE_FINDINGS_NOTE = "A plain clone has none of these. Ask whoever gave you this folder.";
