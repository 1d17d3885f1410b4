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
  if (platform === "darwin") return { command: "open", args: named ? ["-a", named.mac, url] : [url] };
  if (platform === "win32") {
    if (!named) return { command: "rundll32.exe", args: ["url.dll,FileProtocolHandler", url] };
    // The command interpreter would take what follows a line break for a command of its own.
    return /[\r\n]/.test(url) ? null : cmdExeSpawn(`start "" ${named.windows} ${cmdArgument(url)}`);
  }
  if (!named) return { command: "xdg-open", args: [url] };
  return named.other ? { command: named.other, args: [url] } : null;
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
