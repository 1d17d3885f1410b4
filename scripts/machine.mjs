import { existsSync, readdirSync } from "node:fs";
import { basename, delimiter, join } from "node:path";
import { run } from "./run.mjs";

/** What the tests need besides Node.js, with the Debian package for each. */
const TOOLS = [
  { package: "git", isThere: () => isOnPath("git") },
  { package: "ripgrep", isThere: () => isOnPath("rg") },
  { package: "tmux", isThere: () => isOnPath("tmux") },
  { package: "chromium", isThere: () => isOnPath("chromium") },
  { package: "xvfb", isThere: () => isOnPath("Xvfb"), onLinuxAlone: true },
  { package: "openbox", isThere: () => isOnPath("openbox"), onLinuxAlone: true },
  { package: "xdotool", isThere: () => isOnPath("xdotool"), onLinuxAlone: true },
  { package: "wmctrl", isThere: () => isOnPath("wmctrl"), onLinuxAlone: true },
  { package: "python3", isThere: () => isOnPath("python3") },
  { package: "procps", isThere: () => isOnPath("ps") },
  { package: "lsof", isThere: () => isOnPath("lsof") },
  { package: "fonts-noto-core", isThere: () => hasFont("NotoSans-Regular.ttf") },
];

/** Installs the missing tools if possible. Otherwise prints how to install them and returns false. */
export function ensureTools() {
  const wanted = TOOLS.filter((tool) => process.platform === "linux" || !tool.onLinuxAlone);
  const missing = wanted.filter((tool) => !tool.isThere()).map((tool) => tool.package);
  if (missing.length === 0) return true;
  if (process.platform === "darwin") return missingOnMac(missing);
  const isDebian = existsSync("/usr/bin/apt-get");
  if (!isDebian || process.getuid?.() !== 0) {
    const install = isDebian ? `sudo apt-get install ${missing.join(" ")}` : "your system's package manager";
    console.error(`The tests need ${missing.join(", ")}. Get them with: ${install}`);
    return false;
  }
  const options = { env: { ...process.env, DEBIAN_FRONTEND: "noninteractive" }, stdio: ["ignore", 2, 2] };
  return (
    run("apt-get", ["update", "-qq"], options) &&
    run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...missing], options)
  );
}

function missingOnMac(missing) {
  const needed = missing.filter((name) => !name.startsWith("fonts-"));
  if (needed.length === 0) return true;
  console.error(`The tests need ${needed.join(", ")}. Get them with: brew install ${needed.join(" ")}`);
  return false;
}

function isOnPath(name) {
  return (process.env.PATH ?? "").split(delimiter).some((folder) => folder && existsSync(join(folder, name)));
}

/**
 * Searches for the file by its name, because the folder also has other fonts of the family and has different names on
 * different systems.
 */
function hasFont(file) {
  return ["/usr/share/fonts", "/usr/local/share/fonts"].some(
    (folder) =>
      existsSync(folder) && readdirSync(folder, { recursive: true }).some((path) => basename(path) === file),
  );
}
