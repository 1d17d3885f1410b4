import { runProcess } from "../../lib/process/run-process.js";

const LIMITS = { timeoutMs: 2_000, maxBytes: 1_048_576 };

/** Returns the text that was last copied in a tmux server; null if it can't be read. */
export function readTmuxBuffer(socket: string): Promise<string | null> {
  return outputOf("tmux", ["-L", socket, "save-buffer", "-"]);
}

/** Returns the text on the system's clipboard; null if it can't be read. */
export async function readClipboard(platform: NodeJS.Platform = process.platform): Promise<string | null> {
  if (platform === "darwin") return outputOf("pbpaste", []);
  if (platform === "win32") {
    const text = await outputOf("powershell", ["-NoProfile", "-Command", "Get-Clipboard -Raw"]);
    return text?.replace(/\r?\n$/, "") ?? null;
  }
  const wayland = process.env.WAYLAND_DISPLAY ? await outputOf("wl-paste", ["--no-newline"]) : null;
  return wayland ?? outputOf("xclip", ["-o", "-selection", "clipboard"]);
}

async function outputOf(command: string, args: readonly string[]): Promise<string | null> {
  const { code, stdout } = await runProcess(command, args, LIMITS);
  return code === 0 ? stdout : null;
}
