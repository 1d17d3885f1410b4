/*
 * Brings packages and build up to date, then writes the installable folder under dist/package and,
 * with a signing key, the feed beside it.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { buildIfStale } from "./build-parts.mjs";
import { ensurePackages } from "./packages.mjs";
import { ROOT } from "./run.mjs";

/**
 * Creates the build that users install. If there is a signing key, also creates the feed from which installed builds
 * are updated.
 */
async function makePackage() {
  if (!ensurePackages() || !(await buildIfStale())) return false;
  // A static import would load this module and its own imports before ensurePackages has run.
  const { readSigningKey, writeFeed, writePackage } = await import("./package-parts.mjs");
  const { PLENARA_SIGNING_KEY: keyFile, PLENARA_UPDATE_URL: url } = process.env;
  const { version } = JSON.parse(readFileSync(join(ROOT, "package.json"), "utf8"));
  const signing = keyFile ? readSigningKey(keyFile) : null;
  const folder = join(ROOT, "dist", "package", `plenara-${version}`);
  // The build gets feed settings only if both key and URL are set; with a key alone, writeFeed
  // still makes the signed archive.
  await writePackage(folder, {
    version,
    feed: signing && url ? { url, publicKey: signing.publicKey } : null,
  });
  console.log(folder);
  if (signing) return writeFeed(folder, { version, key: signing.key });
  // A missing key still counts as success, so the exit code stays 0.
  console.error("No archive was made: PLENARA_SIGNING_KEY has to name the private key that signs it.");
  return true;
}

if (!(await makePackage())) process.exitCode = 1;
