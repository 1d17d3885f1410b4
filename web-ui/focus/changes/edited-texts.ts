import { listed } from "../../../common/listed.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import type { WorkspaceController } from "../workspace/controller.js";

/** Lets git steps find and save unsaved edits in a session's editors, because git doesn't see them. */
export type EditedTexts = Pick<WorkspaceController, "dirtyPaths" | "savePaths" | "openFile">;

function unsavedAmong(editors: EditedTexts, paths: readonly string[]): string[] {
  const wanted = new Set(paths);
  return editors.dirtyPaths().filter((path) => wanted.has(path));
}

/**
 * Saves edited files before they are staged, because the user wants to stage what the editor shows. If one can't be
 * saved, opens it and returns false.
 */
export async function saveEdited(editors: EditedTexts, paths: readonly string[]): Promise<boolean> {
  const [failed] = await editors.savePaths(unsavedAmong(editors, paths));
  if (failed !== undefined) editors.openFile(failed);
  return failed === undefined;
}

/** Asks the user whether to commit, if staged files have unsaved edits. Returns true to continue. */
export async function confirmWithoutEdits(editors: EditedTexts, staged: readonly string[]): Promise<boolean> {
  const unsaved = unsavedAmong(editors, staged);
  if (unsaved.length === 0) return true;
  const verb = unsaved.length === 1 ? "has" : "have";
  return confirmDialog(`${listed(unsaved)} ${verb} unsaved edits that are not in this commit.`, {
    title: "Unsaved edits",
    confirmLabel: "Commit without them",
  });
}

export function markersSentence(lines: readonly number[]): string {
  if (lines.length === 1) return `Line ${lines[0]} is still a conflict marker.`;
  return `Lines ${listed(lines.map(String))} are still conflict markers.`;
}
