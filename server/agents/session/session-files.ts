/**
 * What a session's start puts into its folder for the agent to read, by its name there. Whoever writes such a file takes
 * the name from here: nobody else can tell it from the agent's work.
 */
export const SESSION_FILES = {
  email: "SOURCE-EMAIL.md",
  emailAssets: "email-assets",
  reviewList: "REVIEW-FILES.md",
  reviewFiles: "review-files",
  linkedTask: "LINKED-TASK.md",
  linkedTaskAssets: "linked-task-assets",
  uploads: ".claude-uploads",
  emulator: ".aws-emulator.env",
  /** The checklist that a run of Cowork keeps. */
  runStatus: ".chip-status.md",
} as const;
