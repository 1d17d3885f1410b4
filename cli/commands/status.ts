/*
 * Prints the active sessions grouped by project, each with its latest activity, or a single line
 * if there are none.
 */
import type { SessionState } from "../../common/records/session.js";
import { oneLine, print } from "../output.js";
import { readProjectSessions } from "../project-sessions.js";
import { startUp } from "../start-up.js";

const ACTIVE: readonly SessionState[] = ["running", "review", "paused"];

export async function showStatus(): Promise<void> {
  await startUp("status");
  let isQuiet = true;
  for (const { name, sessions } of await readProjectSessions()) {
    const active = sessions?.filter(({ state }) => ACTIVE.includes(state));
    // Without a list of sessions, `active` is undefined and passes this check. The project then
    // prints nothing, but still clears `isQuiet`, because "No active sessions." couldn't be
    // claimed for it.
    if (active?.length === 0) continue;
    isQuiet = false;
    if (!active) continue;
    print("");
    print(oneLine(`${name}:`));
    for (const { taskId, state, latestActivity } of active) {
      print(oneLine(`  ${taskId} [${state}] — ${latestActivity?.text ?? "no activity"}`));
    }
  }
  if (isQuiet) print("No active sessions.");
}
