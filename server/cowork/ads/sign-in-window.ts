import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir } from "node:fs/promises";
import { runProcess } from "../../lib/process/run-process.js";
import { beforeServerStops, untilServerStops } from "../../lib/process/until-server-stops.js";
import { wait } from "../../lib/wait.js";
import { withBrowserLock } from "./browser-lock.js";
import { chromeForAds } from "./browser-needs.js";
import { adsProfileDir, closeHolder, endLeftOverAgents, holderOfProfile } from "./browser-profile.js";

/** A browser that can't open a window ends within this time, so wait this long before reporting success. */
const OPENING_MS = 1_000;
const CLOSING_LIMIT_MS = 5_000;

/** The open window's process. Only needed on Windows, where we can't find out which browser uses a profile. */
let opened: ChildProcess | null = null;

/**
 * Opens a window in which the user signs in to Google. No agent controls it: an agent's browser would close when the
 * agent finishes, and Google refuses some sign-ins in controlled browsers.
 */
export function openSignInWindow(url: string): Promise<void> {
  return withBrowserLock({ what: "the sign-in", isJob: false }, async () => {
    const chrome = chromeForAds();
    const profile = adsProfileDir();
    await endLeftOverAgents();
    const holder = await holderOfProfile(profile);
    // Only close an agent's browser. If a sign-in window is already open, Chrome adds a tab to it.
    if (holder?.isRemoteControlled) await closeHolder(holder);
    await mkdir(profile, { recursive: true, mode: 0o700 });
    // Agents' browsers use the same options. With different ones, they couldn't read the cookies of this sign-in.
    const keys = ["--password-store=basic", "--use-mock-keychain"];
    const child = spawn(chrome, [`--user-data-dir=${profile}`, "--no-first-run", ...keys, url], {
      stdio: "ignore",
      detached: process.platform !== "win32",
    });
    const end = new Promise<number | null>((resolve, reject) => {
      child.once("exit", resolve);
      child.once("error", reject);
    });
    const code = await Promise.race([end, wait(OPENING_MS).then(() => 0)]);
    if (code !== 0) throw new Error("Google Chrome could not open a window on this computer.");
    if (child.exitCode === null) closeWithServer(child);
  });
}

function closeWithServer(child: ChildProcess): void {
  opened = child;
  void untilServerStops(undefined, async (stop) => {
    const end = once(child, "exit");
    stop.addEventListener("abort", () => {
      child.kill("SIGINT");
      void beforeServerStops(Promise.race([end, wait(CLOSING_LIMIT_MS, { unref: true })]));
    });
    await end;
    if (opened === child) opened = null;
  });
}

/** Whether the window in which the user signs in is open. */
export async function isSigningIn(): Promise<boolean> {
  if (process.platform === "win32") return opened !== null;
  const holder = await holderOfProfile();
  return holder !== null && !holder.isRemoteControlled;
}

/** Closes the sign-in window on Windows. On other systems, `closeHolder` does that. */
export async function closeSignInWindow(): Promise<void> {
  const child = opened;
  if (!child?.pid || process.platform !== "win32") return;
  const end = once(child, "exit");
  // Ends Chrome without force, so that it saves its cookies.
  await runProcess("taskkill", ["/PID", String(child.pid)]);
  await Promise.race([end, wait(CLOSING_LIMIT_MS)]);
}
