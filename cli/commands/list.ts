/*
 * Prints the registered projects with their numbers of running and waiting sessions, after the
 * start-up that the command needs.
 */
import type { SessionState } from "../../common/records/session.js";
import { oneLine, print } from "../output.js";
import { readProjectSessions } from "../project-sessions.js";
import { startUp } from "../start-up.js";

export async function listProjects(): Promise<void> {
  await startUp("list");
  const projects = await readProjectSessions();
  if (projects.length === 0) print("No projects registered.");
  for (const { name, repoPath, sessions } of projects) {
    // A project without session data gets no line, rather than a line with zeros that would look
    // like a real count.
    if (!sessions) continue;
    const count = (state: SessionState) => sessions.filter((session) => session.state === state).length;
    print(oneLine(`  ${name} (${repoPath}) — running: ${count("running")}, review: ${count("review")}`));
  }
}
