/*
 * Answers at once with the last known usage, or with null while a first refresh starts in the
 * background.
 */
import { procedure, router } from "../../procedures.js";
import { accountUsage } from "./usage-store.js";

export const accountRouter = router({
  usage: procedure.query(() => {
    const snapshot = accountUsage.get();
    if (!snapshot) void accountUsage.refresh();
    return snapshot;
  }),
});
