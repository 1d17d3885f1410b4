/**
 * The names of the files that a session's start puts into its folder for the agent. Always take the names from here,
 * otherwise other code can't distinguish such a file from the agent's work.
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
  /** The checklist of a Cowork run. */
  runStatus: ".chip-status.md",
} as const;
