/*
 * Tests the folder trust request as its listeners see it, and how the folder is read from a
 * refused call's error.
 */
import { expect, it } from "vitest";
import {
  clearFolderTrustPrompt,
  type FolderTrustPrompt,
  showFolderTrustPrompt,
  subscribeFolderTrustPrompt,
} from "./folder-trust-prompt.js";
import { folderNotTrustedCause } from "./refusal.js";

it("shows one folder at a time to all listeners", () => {
  const seen: (FolderTrustPrompt | null)[] = [];
  // Opened before anybody listens, so its entry in `seen` shows that a new listener is told the
  // open request at once.
  showFolderTrustPrompt("/a");
  const stop = subscribeFolderTrustPrompt((prompt) => seen.push(prompt));
  showFolderTrustPrompt("/b", { refused: true });
  clearFolderTrustPrompt();
  stop();
  // Must not appear in `seen`, because the listener is gone. The request is then cleared, since
  // the module keeps it between tests.
  showFolderTrustPrompt("/c");
  clearFolderTrustPrompt();
  expect(seen).toEqual([{ folder: "/a", refused: false }, { folder: "/b", refused: true }, null]);
});

const refusal = (cause: unknown) => Object.assign(new Error("No."), { data: { cause } });

// Without a display name, the folder's path takes its place. A refusal without a folder gives
// null.
it.each([
  ["a refusal", refusal({ type: "FOLDER_NOT_TRUSTED", folder: "/a" }), { folder: "/a", displayName: "/a" }],
  [
    "one with a name",
    refusal({ type: "FOLDER_NOT_TRUSTED", folder: "/a", displayName: "a" }),
    { folder: "/a", displayName: "a" },
  ],
  ["one without a folder", refusal({ type: "FOLDER_NOT_TRUSTED" }), null],
  ["another cause", refusal({ type: "PRIMARY_MISMATCH", folder: "/a" }), null],
  ["a plain error", new Error("No."), null],
  ["nothing", undefined, null],
])("finds the folder in %s", (_, error, cause) => expect(folderNotTrustedCause(error)).toEqual(cause));
