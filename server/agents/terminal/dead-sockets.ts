import { lstat, readdir, rm } from "node:fs/promises";
import { connect } from "node:net";
import { join } from "node:path";
import { errorCode } from "../../lib/file-error.js";
import { isFresh } from "../../lib/fresh.js";
import { FILES_AT_ONCE, mapInParallel } from "../../store/trust/map-in-parallel.js";

const OWN_SOCKETS = "voxbury-";
/** Keep sockets that are newer than this, because a tmux server that is just starting doesn't answer yet. */
const STARTING_MS = 60_000;

const socketsDir = () => join(process.env.TMUX_TMPDIR || "/tmp", `tmux-${process.getuid?.()}`);

/**
 * Removes the socket of a tmux server that has ended, because tmux leaves the file behind, and every search for agents
 * would try it again.
 */
export async function removeDeadSocket(socket: string): Promise<void> {
  const path = join(socketsDir(), socket);
  if (await isDead(path)) await rm(path, { force: true }).catch(() => undefined);
}

/** Returns the tmux sockets of our terminals. Removes those whose server has ended by itself. */
export async function tmuxSockets(): Promise<string[]> {
  const names = (await readdir(socketsDir()).catch(() => [])).filter((name) => name.startsWith(OWN_SOCKETS));
  const dead = await mapInParallel(names, FILES_AT_ONCE, async (name) => {
    const path = join(socketsDir(), name);
    const stats = (await isDead(path)) && (await lstat(path).catch(() => null));
    if (!stats || isFresh(stats.ctimeMs, STARTING_MS)) return false;
    await rm(path, { force: true }).catch(() => undefined);
    return true;
  });
  return names.filter((_, at) => !dead[at]);
}

/**
 * Checks whether a socket's server has ended. Only a refused connection proves it, because a busy server may not
 * answer, either.
 */
function isDead(path: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(path);
    const answer = (is: boolean) => {
      socket.destroy();
      resolve(is);
    };
    socket.once("connect", () => answer(false));
    socket.once("error", (error) => answer(errorCode(error) === "ECONNREFUSED"));
  });
}
