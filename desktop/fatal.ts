import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { escapeHtml } from "../common/escape-html.js";
import { isObject } from "../common/json.js";
import { openWithSystem, startLinkProgram } from "../server/api/machine/config/open-link.js";
import { ServerOwnershipError } from "../server/boot/ownership.js";
import { errorMessage } from "../server/lib/log.js";
import { browserFolder } from "../server/lib/process/browser-folder.js";
import { findAgentOnPath } from "../server/lib/process/find-program.js";
import { getDataDir, getDesktopLogPath } from "../server/store/paths.js";
import { desktopLog } from "./log.js";
import { hasDisplay, NoWindowError } from "./platform/browser/browser.js";
import { okBox } from "./platform/message-box.js";
import { ownPageHtml } from "./platform/own-page.js";
import type { MessageBox } from "./platform/types.js";
import { gracefulExit } from "./quit.js";
import type { Shell } from "./shell.js";

const OPENING_MS = 1_000;

export function fatalBox(error: unknown): MessageBox {
  if (error instanceof ServerOwnershipError) {
    const { pid, port, message } = error;
    const explained =
      pid === null
        ? message
        : `plenara is already running (pid ${pid}) on port ${port}. The desktop app can join it only when it responds; quit the running instance and relaunch.`;
    return okBox({ kind: "error", title: "plenara is already running", message: explained });
  }
  const detail = `Log: ${getDesktopLogPath()}`;
  return okBox({ kind: "error", title: "Plenara failed to start", message: errorMessage(error), detail });
}

/** Tells the user why the application can't start or continue, and ends it. */
export async function showFatal(shell: Shell, error: unknown): Promise<void> {
  // A user who quits during the start doesn't need to know that it failed.
  if (shell.isQuitting) return;
  if (error instanceof NoWindowError) {
    // A message box needs a window too, so write the message to the log and the terminal and, if possible, show it in
    // another browser.
    desktopLog(error.message);
    process.stderr.write(`${error.message}\n`);
    if (hasDisplay()) await showWithoutWindow(error.message).catch(() => undefined);
    return gracefulExit(shell, 1);
  }
  desktopLog(`fatal: ${stackOf(error)}`);
  // Close the windows, otherwise an empty one behind the message box would look as if the start continued. With
  // `isRestarting`, closing them doesn't quit the application.
  shell.isRestarting = true;
  try {
    await shell.platform.closeWindows({ isUnasked: true });
    await shell.platform.showBox(fatalBox(error));
  } catch (boxError) {
    process.stderr.write(`${errorMessage(error)}\n`);
    desktopLog(errorMessage(boxError));
  }
  await gracefulExit(shell, 1);
}

/**
 * Shows the message in the default browser, even if that can't draw our windows, because a user who has double-clicked
 * the program sees no terminal.
 */
async function showWithoutWindow(sentence: string): Promise<void> {
  // Write the page into a folder that a browser can read even if it was installed as a snap.
  const folder = browserFolder(findAgentOnPath("firefox"), getDataDir());
  const path = join(folder, "no-window.html");
  const body = `<main><h1>${escapeHtml(sentence)}</h1></main>`;
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await writeFile(
    path,
    ownPageHtml({ title: "Plenara", style: "body { padding: 2rem; }", body, script: "" }),
  );
  await startLinkProgram(openWithSystem(path, process.platform), OPENING_MS);
}

export function stackOf(error: unknown): string {
  if (error instanceof Error) return error.stack ?? error.message;
  return isObject(error) ? JSON.stringify(error) : String(error);
}
