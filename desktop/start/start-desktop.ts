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
import { noteWindowSeen } from "../update/note-window-seen.js";
import { startUpdates } from "../update/start-updates.js";
import { chooseServerMode } from "./choose-server-mode.js";
import { probeOwnerHealth } from "./probes.js";

const MAIN_WINDOW = { width: 1440, height: 900 };
const RETRY_MS = 200;

/**
 * Starts the application, up to the board on the screen. Ends early if the user quits, or if they have to sign in: the
 * sign-in window then calls this again.
 */
export async function startDesktop(shell: Shell): Promise<void> {
  const { platform } = shell;
  const config = await prepareProgram("", desktopLog);
  // The search path must be repaired before the server starts, because the server searches only once for the agent and
  // tmux.
  const path = isPackagedBuild() ? repairPath(platform) : Promise.resolve();
  if (!(await runSignInStep(shell, config, () => startDesktop(shell)))) return;
  // Open the window while the server starts, because the browser takes a while and only needs the server to load the
  // board.
  const [window, url] = await Promise.all([
    platform.openWindow(MAIN_WINDOW),
    findServer(shell, config, path),
  ]);
  if (shell.isQuitting) return;
  await window.load(url);
  if (shell.isQuitting) return;
  noteWindowSeen(shell, window);
  installAppMenu(platform, signOutHandler(shell, config, window));
  startUpdates(shell, window);
  shell.startedAgain = serverFinder(shell, window, url);
}

/**
 * Returns the function to call when the user starts Plenara again. If the joined server has ended, it finds or starts
 * another one. This doesn't happen as soon as the server ends, because the server may come back.
 */
function serverFinder(shell: Shell, window: DesktopWindow, firstUrl: string): () => void {
  let url = firstUrl;
  let isLooking = false;

  async function follow(): Promise<void> {
    if ((await probeOwnerHealth(Number(new URL(url).port))) !== null) return;
    desktopLog("the joined server has ended");
    const found = await findServer(shell, await prepareProgram("", desktopLog), Promise.resolve());
    if (shell.isQuitting) return;
    // If the address is the same, the page reconnects by itself and keeps what the user typed.
    if (found !== url) await window.load(found);
    url = found;
    startUpdates(shell, window);
  }

  async function checkServer(): Promise<void> {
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

  return () => void checkServer();
}

/** Returns the address of this machine's server. If there is none, starts it in this process. */
async function findServer(shell: Shell, config: AppConfig, path: Promise<void>): Promise<string> {
  const configured = config.port ?? defaultConfig().port;
  for (let waitedMs = 0; ; waitedMs += RETRY_MS) {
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
      // Another server is just starting. In a moment it will answer and can be joined.
      if (!(error instanceof ServerOwnershipError) || waitedMs >= OLD_SERVER_LIMIT_MS) throw error;
      shell.embeddedServer = null;
      await wait(RETRY_MS);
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
