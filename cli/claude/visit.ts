import type { ServerClient } from "../server-client.js";
import type { ClaudeRequest } from "./arguments.js";
import type { ReadyServer } from "./ensure-server.js";
import type { ResolvedProject } from "./project.js";
import type { RunDeps } from "./run-deps.js";

/** One run of the command, once its project and its server are known. */
export interface Visit {
  deps: RunDeps;
  request: ClaudeRequest;
  project: ResolvedProject;
  ready: ReadyServer;
  server: ServerClient;
}

/** What the server knows about the project and the user. */
export type ProjectState = Awaited<ReturnType<typeof readProject>>;

export async function readProject({ server, project: { slug } }: Visit) {
  const [meta, config, cards, sessions, cloudUser, teamworkUser] = await Promise.all([
    server.query("project.get", { slug }),
    server.query("config.get", undefined),
    server.query("board.getCards", { slug, excludeColumns: ["done", "trash"] }),
    server.query("session.list", { slug }),
    // Continue if these services don't answer, because we then only know less about the user.
    server.query("project.cloudWhoami", undefined).catch(() => null),
    server.query("teamwork.getMe", undefined).catch(() => null),
  ]);
  return { meta, config, cards, sessions, cloudUser, teamworkUser };
}
