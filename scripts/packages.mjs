import { readFileSync } from "node:fs";
import { join } from "node:path";
import { ROOT, run } from "./run.mjs";

/**
 * Installs the packages if they differ from the lock file. Doesn't use "npm ci", because that removes all packages
 * before it downloads any, and without a network nothing would start any more.
 */
export function ensurePackages({ quiet = false } = {}) {
  if (arePackagesCurrent()) return true;
  console.error("Installing packages…");
  const isDone = run("npm", ["install", "--no-save", "--include=dev", "--no-audit", "--no-fund"], {
    stdio: quiet ? ["ignore", 2, 2] : "inherit",
  });
  if (!isDone) console.error("The packages could not be installed. See npm's message above.");
  return isDone;
}

export function arePackagesCurrent() {
  const wanted = lockedPackages(join(ROOT, "package-lock.json"));
  const installed = lockedPackages(join(ROOT, "node_modules", ".package-lock.json"));
  return Object.entries(wanted).every(
    ([path, entry]) => path === "" || entry.optional || installed[path]?.version === entry.version,
  );
}

function lockedPackages(path) {
  try {
    return JSON.parse(readFileSync(path, "utf8")).packages ?? {};
  } catch {
    return {};
  }
}
