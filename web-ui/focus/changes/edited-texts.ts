import { listed } from "../../../common/listed.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { server } from "../../kit/rpc.js";
import { refusalCode } from "../../shell/refusal.js";
import type { WorkspaceController } from "../workspace/controller.js";

/** A session's editors. Git reads the disk, and knows nothing of what they haven't saved. */
export type EditedTexts = Pick<WorkspaceController, "dirtyPaths" | "savePaths" | "openFile">;

function unsavedAmong(editors: EditedTexts, paths: readonly string[]): string[] {
  const wanted = new Set(paths);
  return editors.dirtyPaths().filter((path) => wanted.has(path));
}

/** Before files are staged, since the user means what the editor shows. False when one can't be saved: it comes up. */
export async function saveEdited(editors: EditedTexts, paths: readonly string[]): Promise<boolean> {
  const [failed] = await editors.savePaths(unsavedAmong(editors, paths));
  if (failed !== undefined) editors.openFile(failed);
  return failed === undefined;
}

/** Before staged files are committed, which may have been edited since. True: go on. */
export async function confirmWithoutEdits(editors: EditedTexts, staged: readonly string[]): Promise<boolean> {
  const unsaved = unsavedAmong(editors, staged);
  if (unsaved.length === 0) return true;
  const verb = unsaved.length === 1 ? "has" : "have";
  return confirmDialog(`${listed(unsaved)} ${verb} unsaved edits that are not in this commit.`, {
    title: "Unsaved edits",
    confirmLabel: "Commit without them",
  });
}

/** The numbers of the lines that git left in a file in conflict. A row of "=" can also underline a heading. */
export function markerLines(text: string): number[] {
  return text.split("\n").flatMap((line, at) => (/^(<{7}|>{7})/.test(line) ? [at + 1] : []));
}

/** None for a file that is no text, or that one side has deleted. */
export async function readMarkerLines(sessionId: string, path: string): Promise<number[]> {
  try {
    const file = await server.focus.files.readFile.query({ sessionId, path });
    return file.kind === "text" ? markerLines(file.content) : [];
  } catch (error) {
    if (refusalCode(error) === "NOT_FOUND") return [];
    throw error;
  }
}

export function markersSentence(lines: readonly number[]): string {
  if (lines.length === 1) return `Line ${lines[0]} is still a conflict marker.`;
  return `Lines ${listed(lines.map(String))} are still conflict markers.`;
}
