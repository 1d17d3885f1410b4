import { readFileSync } from "node:fs";
import { join } from "node:path";
import { ROOT, run } from "./run.mjs";

/** Installs the packages when the lock file names others than are there. */
export function ensurePackages({ quiet = false } = {}) {
  if (arePackagesCurrent()) return true;
  console.error("Installing packages…");
  return run("npm", ["ci", "--include=dev", "--no-audit", "--no-fund"], {
    stdio: quiet ? ["ignore", 2, 2] : "inherit",
  });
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
