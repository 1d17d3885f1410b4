/** Shown above findings that ordinary work never leaves in a folder. */
export const RARE_FINDINGS_NOTE = "A new clone doesn't have them. Ask the person who gave you this folder.";
