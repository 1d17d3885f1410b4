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
 * Returns the command that opens a web link. If the browser isn't known, uses the system's default browser. Null if the
 * link can't be opened this way.
 */
export function openLinkCommand(url: string, browser: string, platform: NodeJS.Platform): SpawnForm | null {
  if (!/^https?:\/\//i.test(url)) return null;
  const named = BROWSERS.get(browser);
  if (!named) return openWithSystem(url, platform);
  if (platform === "darwin") return { command: "open", args: ["-a", named.mac, url] };
  // Refuse line breaks on Windows, because the command interpreter would run what follows them as a command.
  if (platform === "win32")
    return /[\r\n]/.test(url) ? null : cmdExeSpawn(`start "" ${named.windows} ${cmdArgument(url)}`);
  return named.other ? { command: named.other, args: [url] } : null;
}

/** Opens a link, or one of our own files, with the program that the system uses for it. */
export function openWithSystem(target: string, platform: NodeJS.Platform): SpawnForm {
  if (platform === "darwin") return { command: "open", args: [target] };
  if (platform === "win32") return { command: "rundll32.exe", args: ["url.dll,FileProtocolHandler", target] };
  return { command: "xdg-open", args: [target] };
}

/**
 * Starts a program and resolves as soon as it has started or failed, because a browser may run for days. Returns false
 * if it failed. With `watchedMs`, waits that long for a failure after the start.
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
