import { expect, it } from "vitest";
import type { LandBlocked, MergeBackResult } from "../git/results.js";
import { mergeFailureText, newFilesText } from "./sentences.js";

const blocked = (more: Partial<LandBlocked>): Partial<MergeBackResult> => ({
  landBlocked: { base: "main", checkout: "/shop", files: [], clashing: [], ...more },
});
const where = "'main' is checked out at /shop, and the card's work would overwrite uncommitted changes there";

it.each<[Partial<MergeBackResult>, string]>([
  [blocked({}), `${where}. Commit or stash them, then complete again.`],
  [
    blocked({ files: ["1", "2", "3", "4", "5", "6", "7"], clashing: ["7"] }),
    `${where} (1, 2, 3, 4, 5 and 2 more). Carrying them over would clash in 7. Commit or stash them, then complete again.`,
  ],
  [
    blocked({ files: ["a"], carryError: "a changed. Complete again." }),
    `${where} (a). The carry stopped: a changed. Complete again.`,
  ],
  [{ notFastForward: true, error: "\n The base moved.\nhint" }, "The base moved. Complete again."],
  [{ checkoutNotReady: true, error: "Finish the rebase." }, "Finish the rebase. Then complete again."],
  [{ error: "fatal: no" }, "Merging plenara/x failed: fatal: no"],
  [{}, "Merging plenara/x failed: unknown error"],
])("says why the merge %j failed", (result, text) => {
  expect(mergeFailureText({ merged: false, conflict: false, branchName: "plenara/x", ...result })).toBe(text);
});

it("asks about several new files", () => {
  expect(newFilesText(["a", "b"], "/card")).toBe(
    "2 new files in the card's worktree were never committed: a, b. Include them in the card's work, or complete " +
      "without them and they stay in /card.",
  );
});
