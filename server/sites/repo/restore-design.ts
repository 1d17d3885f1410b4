import type { DesignServices } from "../../agents/context.js";

/** Puts a published design back into a worktree; false when the shared repository doesn't have it. */
export const restoreDesignFromRepo: DesignServices["restoreDesignFromRepo"] = async () => false;

/** Rebuilds a design in the shared repository from its published pages. */
export const recoverDesignFromPages: DesignServices["recoverDesignFromPages"] = async () => ({
  pushed: false,
});
