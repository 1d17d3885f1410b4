import { spawn } from "node:child_process";
import { killGroup } from "./child-start.js";
import { untilServerStops } from "./until-server-stops.js";

/**
 * Runs Chrome without a window until it ends, and returns whether it succeeded. Its helper processes outlive it and
 * write into its profile, so the whole process group is always ended, even if the server stops.
 */
export function runChrome(
  chrome: string,
  args: readonly string[],
  { timeoutMs }: { timeoutMs: number },
): Promise<boolean> {
  return untilServerStops(undefined, (stop) => {
    return new Promise((resolve) => {
      const child = spawn(chrome, args, { stdio: "ignore", detached: process.platform !== "win32" });
      const end = (isGood: boolean) => {
        clearTimeout(limit);
        stop.removeEventListener("abort", cancel);
        if (!killGroup(child.pid, process.platform)) child.kill("SIGKILL");
        resolve(isGood);
      };
      const cancel = () => end(false);
      const limit = setTimeout(cancel, timeoutMs);
      stop.addEventListener("abort", cancel, { once: true });
      child.once("error", cancel);
      child.once("exit", (code) => end(code === 0));
    });
  });
}
