import { type ChildProcess, spawn } from "node:child_process";
import { errorMessage, logWarning } from "../../../lib/log.js";
import { cmdArgument, cmdExeSpawn, type SpawnForm } from "../../../lib/process/windows-shim.js";

interface Browser {
  mac: string;
  windows: string;
  other?: string;
}

const BROWSERS = new Map<string, Browser>([
  ["chrome", { mac: "Google Chrome", windows: "chrome", other: "google-chrome" }],
  ["safari", { mac: "Safari", windows: "safari" }],
  ["firefox", { mac: "Firefox", windows: "firefox", other: "firefox" }],
  ["edge", { mac: "Microsoft Edge", windows: "msedge", other: "microsoft-edge" }],
  ["arc", { mac: "Arc", windows: "arc" }],
]);

/**
 * How this system opens a web link. A browser that is not in the list stands for the system's own; null means that
 * the link can't be opened this way.
 */
export function openLinkCommand(url: string, browser: string, platform: NodeJS.Platform): SpawnForm | null {
  if (!/^https?:\/\//i.test(url)) return null;
  const named = BROWSERS.get(browser);
  if (!named) return openWithSystem(url, platform);
  if (platform === "darwin") return { command: "open", args: ["-a", named.mac, url] };
  // The command interpreter would take what follows a line break for a command of its own.
  if (platform === "win32")
    return /[\r\n]/.test(url) ? null : cmdExeSpawn(`start "" ${named.windows} ${cmdArgument(url)}`);
  return named.other ? { command: named.other, args: [url] } : null;
}

/** Opens a link, or a file of our own, with the program that the system has for it. */
export function openWithSystem(target: string, platform: NodeJS.Platform): SpawnForm {
  if (platform === "darwin") return { command: "open", args: [target] };
  if (platform === "win32") return { command: "rundll32.exe", args: ["url.dll,FileProtocolHandler", target] };
  return { command: "xdg-open", args: [target] };
}

/**
 * Resolves as soon as the program has started, or has not: a browser may run for days, and longer than we do. False for
 * a program that failed. Who needs to know gives it a while in which to fail.
 */
export function startLinkProgram(
  { command, args, windowsVerbatimArguments }: SpawnForm,
  watchedMs = 0,
): Promise<boolean> {
  return new Promise((resolve) => {
    const failed = (reason: string) => {
      logWarning("openLink", `${command} failed: ${reason}`);
      resolve(false);
    };
    let child: ChildProcess;
    try {
      child = spawn(command, args, {
        detached: true,
        stdio: "ignore",
        windowsHide: true,
        windowsVerbatimArguments,
      });
    } catch (error) {
      failed(errorMessage(error));
      return;
    }
    child.on("spawn", () => {
      if (watchedMs > 0) setTimeout(resolve, watchedMs, true);
      else resolve(true);
    });
    child.on("error", (error) => failed(error.message));
    child.on("exit", (code) => {
      if (code) failed(`exit code ${code}`);
      else resolve(true);
    });
    child.unref();
  });
}
