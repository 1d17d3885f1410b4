import type { AppConfig } from "../../common/records/config.js";
import { defaultConfig } from "../../common/records/default-config.js";
import { bootServer } from "../../server/boot/boot-server.js";
import { ServerOwnershipError } from "../../server/boot/ownership.js";
import { prepareProgram } from "../../server/boot/prepare-program.js";
import { OLD_SERVER_LIMIT_MS } from "../../server/boot/shut-down.js";
import { errorMessage } from "../../server/lib/log.js";
import { isPackagedBuild } from "../../server/lib/program.js";
import { wait } from "../../server/lib/wait.js";
import { isConfigured, resolveQuellanSettings } from "../../server/store/cloud/quellan-settings.js";
import { fatalBox } from "../fatal.js";
import { desktopLog } from "../log.js";
import { installAppMenu } from "../menu.js";
import type { DesktopWindow } from "../platform/types.js";
import { repairPath } from "../search-path.js";
import type { Shell } from "../shell.js";
import { runSignInStep } from "../sign-in/sign-in-step.js";
import { signOutFlow } from "../sign-in/sign-out.js";
import { startUpdates } from "../update/start-updates.js";
import { windowSeen } from "../update/window-seen.js";
import { chooseServerMode } from "./choose-server-mode.js";
import { probeOwnerHealth } from "./probes.js";

const MAIN_WINDOW = { width: 1440, height: 900 };
const LOOK_AGAIN_MS = 200;

/**
 * From the data directory to the board on screen. Ends early where the sign-in window has to come first, which starts it
 * again, or when somebody quits meanwhile.
 */
export async function startDesktop(shell: Shell): Promise<void> {
  const { platform } = shell;
  const config = await prepareProgram("", desktopLog);
  // The server comes after it, since it asks only once where the agent and tmux are.
  const path = isPackagedBuild() ? repairPath(platform) : Promise.resolve();
  if (!(await runSignInStep(shell, config, () => startDesktop(shell)))) return;
  // The browser takes a while to start, and needs nothing of the server until then.
  const [window, url] = await Promise.all([
    platform.openWindow(MAIN_WINDOW),
    findServer(shell, config, path),
  ]);
  if (shell.isQuitting) return;
  await window.load(url);
  if (shell.isQuitting) return;
  windowSeen(shell, window);
  installAppMenu(platform, signOutHandler(shell, config, window));
  startUpdates(shell, window);
  shell.startedAgain = serverFinder(shell, window, url);
}

/**
 * A joined server is replaced by nobody while it may come back. But who starts Plenara wants one that works, so what has
 * ended is followed then.
 */
function serverFinder(shell: Shell, window: DesktopWindow, firstUrl: string): () => void {
  let url = firstUrl;
  let isLooking = false;

  async function follow(): Promise<void> {
    if ((await probeOwnerHealth(Number(new URL(url).port))) !== null) return;
    desktopLog("the joined server has ended");
    const found = await findServer(shell, await prepareProgram("", desktopLog), Promise.resolve());
    if (shell.isQuitting) return;
    // On the same address the page finds it by itself, and keeps what was typed.
    if (found !== url) await window.load(found);
    url = found;
    startUpdates(shell, window);
  }

  async function look(): Promise<void> {
    if (isLooking || shell.serverMode !== "join" || shell.isQuitting || shell.isRestarting) return;
    isLooking = true;
    try {
      await follow();
    } catch (error) {
      desktopLog(`no server to join: ${errorMessage(error)}`);
      await shell.platform.showBox(fatalBox(error), window).catch(() => undefined);
    } finally {
      isLooking = false;
    }
  }

  return () => void look();
}

/** Gives the address of this machine's server, which this process becomes where there is none. */
async function findServer(shell: Shell, config: AppConfig, path: Promise<void>): Promise<string> {
  const configured = config.port ?? defaultConfig().port;
  for (let waitedMs = 0; ; waitedMs += LOOK_AGAIN_MS) {
    const { mode, port } = await chooseServerMode(configured);
    shell.serverMode = mode;
    if (mode === "join") {
      desktopLog(`joining existing server on :${port}`);
      return `http://127.0.0.1:${port}`;
    }
    await path;
    desktopLog(`booting embedded server on :${port}`);
    if (shell.isQuitting) return "";
    shell.embeddedServer = bootServer({ config, port });
    try {
      return (await shell.embeddedServer).url;
    } catch (error) {
      // Another server is just starting. In a moment it answers, and can be joined.
      if (!(error instanceof ServerOwnershipError) || waitedMs >= OLD_SERVER_LIMIT_MS) throw error;
      shell.embeddedServer = null;
      await wait(LOOK_AGAIN_MS);
    }
  }
}

function signOutHandler(shell: Shell, config: AppConfig, window: DesktopWindow): (() => void) | null {
  if (!isConfigured(resolveQuellanSettings(config))) return null;
  return () => {
    signOutFlow(shell, config, window, () => startDesktop(shell)).catch((error: unknown) => {
      desktopLog(`quellan: sign-out failed: ${errorMessage(error)}`);
    });
  };
}
