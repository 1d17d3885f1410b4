/** Describes what removing a project deletes from this computer. The board of a shared project stays in the team cloud. */
export function removedState(isShared: boolean, board = "board"): string {
  return isShared
    ? "deletes its plenara state on this computer (sessions, history). Its board stays on Voxbury."
    : `deletes its plenara state (${board}, sessions, history).`;
}
