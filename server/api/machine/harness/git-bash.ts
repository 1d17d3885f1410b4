import { existsSync } from "node:fs";
import { win32 } from "node:path";
import { findAgentOnPath } from "../../../lib/process/find-program.js";

interface GitBashOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  exists?: (path: string) => boolean;
  path?: string;
}

const TOOLCHAINS = /^(?:mingw64|mingw32|clangarm64)$/i;

/**
 * Finds the bash that comes with Git for Windows. Null if there is none. Ignores the one in the Windows folder, because
 * that would start a virtual machine.
 */
export function findGitBash(options: GitBashOptions = {}): string | null {
  const { platform = process.platform, env = process.env, exists = existsSync, path = env.PATH } = options;
  if (platform !== "win32") return null;
  const windows = `${win32.normalize(env.SystemRoot || "C:\\Windows").toLowerCase()}\\`;
  const git = findAgentOnPath("git", { platform, path, exists, localAppData: env.LOCALAPPDATA });
  const below = (folder: string | undefined, ...names: string[]) =>
    folder ? [win32.join(folder, ...names, "bin", "bash.exe")] : [];
  const candidates = [
    ...(env.CLAUDE_CODE_GIT_BASH_PATH ? [env.CLAUDE_CODE_GIT_BASH_PATH] : []),
    ...(git ? besideGit(win32.dirname(git)) : []),
    ...below(env.ProgramFiles || "C:\\Program Files", "Git"),
    ...below(env["ProgramFiles(x86)"], "Git"),
    ...below(env.LOCALAPPDATA, "Programs", "Git"),
  ];
  const isGitBash = (file: string) =>
    win32.basename(file).toLowerCase() === "bash.exe" &&
    !win32.normalize(file).toLowerCase().startsWith(windows) &&
    exists(file);
  return candidates.map((file) => file.replaceAll("/", "\\")).find(isGitBash) ?? null;
}

/**
 * Returns where bash may be, next to git. Git itself is in the folder `cmd`, or deeper in the folder of a toolchain.
 */
function besideGit(folder: string): string[] {
  const parent = win32.dirname(folder);
  const isToolchain =
    win32.basename(folder).toLowerCase() === "bin" && TOOLCHAINS.test(win32.basename(parent));
  const roots = isToolchain ? [parent, win32.dirname(parent)] : [parent];
  return roots.map((root) => win32.join(root, "bin", "bash.exe"));
}
