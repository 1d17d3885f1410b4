import { lstat, readdir, rm } from "node:fs/promises";
import { connect } from "node:net";
import { join } from "node:path";
import { errorCode } from "../../lib/file-error.js";
import { isFresh } from "../../lib/fresh.js";
import { FILES_AT_ONCE, mapSideBySide } from "../../store/trust/side-by-side.js";

const OWN_SOCKETS = "voxbury-";
/** A server that is just starting doesn't answer either. */
const STARTING_MS = 60_000;

const socketsDir = () => join(process.env.TMUX_TMPDIR || "/tmp", `tmux-${process.getuid?.()}`);

/** For a socket whose server has ended: tmux leaves the file, and each look for agents would ask there for ever. */
export async function removeDeadSocket(socket: string): Promise<void> {
  const path = join(socketsDir(), socket);
  if (await isDead(path)) await rm(path, { force: true }).catch(() => undefined);
}

/** The sockets of terminals, without those whose agents ended by themselves: these are removed. */
export async function tmuxSockets(): Promise<string[]> {
  const names = (await readdir(socketsDir()).catch(() => [])).filter((name) => name.startsWith(OWN_SOCKETS));
  const dead = await mapSideBySide(names, FILES_AT_ONCE, async (name) => {
    const path = join(socketsDir(), name);
    const stats = (await isDead(path)) && (await lstat(path).catch(() => null));
    if (!stats || isFresh(stats.ctimeMs, STARTING_MS)) return false;
    await rm(path, { force: true }).catch(() => undefined);
    return true;
  });
  return names.filter((_, at) => !dead[at]);
}

/** Only a refusal says so. Whoever is too busy to answer lives. */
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
