import { createHash, createPrivateKey, createPublicKey, sign } from "node:crypto";
import { chmodSync, cpSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { buildPrograms } from "./bundle.mjs";
import { ROOT, run } from "./run.mjs";

/** The folder of the packages that can't be bundled, because they contain programs. It is copied next to the bundle. */
const BESIDE_THE_BUNDLE = join("node_modules", "@lydell");

const DESKTOP = "desktop.js";
const STARTERS = { plenara: "cli.js", "plenara-desktop": DESKTOP };

/**
 * Writes an installed build into a folder: the program, the page, resources, its own Node.js and a starter for each
 * program. The page must be built already.
 */
export async function writePackage(folder, { version, feed = null }) {
  rmSync(folder, { recursive: true, force: true });
  await buildPrograms(join(folder, "dist"));
  cpSync(join(ROOT, "dist", "web-ui"), join(folder, "dist", "web-ui"), { recursive: true });
  cpSync(join(ROOT, "resources"), join(folder, "resources"), { recursive: true });
  cpSync(join(ROOT, BESIDE_THE_BUNDLE), join(folder, BESIDE_THE_BUNDLE), { recursive: true });
  const node = process.platform === "win32" ? "node.exe" : "node";
  mkdirSync(join(folder, "node", "bin"), { recursive: true });
  cpSync(process.execPath, join(folder, "node", "bin", node));
  const manifest = { name: "plenara", version, type: "module", isPackaged: true };
  writeFileSync(join(folder, "package.json"), `${JSON.stringify(manifest, null, 2)}\n`);
  if (feed) {
    const lines = Object.entries(feed).map(([key, value]) => `${key}: ${JSON.stringify(value)}\n`);
    writeFileSync(join(folder, "resources", "app-update.yml"), lines.join(""));
  }
  writeStarters(join(folder, "bin"));
}

function writeStarters(folder) {
  mkdirSync(folder, { recursive: true });
  for (const [name, program] of Object.entries(STARTERS)) {
    if (process.platform === "win32") writeFileSync(join(folder, `${name}.cmd`), windowsStarter(program));
    else {
      writeFileSync(join(folder, name), starter(program));
      chmodSync(join(folder, name), 0o755);
    }
  }
}

/**
 * `before` exists until a new version has shown that it works. Until then, this starts the previous version, which
 * starts the new one and takes over again if that fails.
 */
const WATCHED_START = `if [ -e "$before/dist/desktop.js" ]; then current=$before; fi
`;
const WATCHED_START_ON_WINDOWS = `if exist "%before%\\dist\\desktop.js" set "current=%before%"\r
`;

const starter = (program) => `#!/bin/sh
# Starts the version that "current" names: the newest that an update, or a person, has put here.
root=$(dirname "$(dirname "$(readlink -f "$0")")")
current=$(dirname "$root")/current
before=$(dirname "$root")/before
if [ ! -e "$root/.started" ] || [ ! -e "$current/dist/cli.js" ]; then
  { : > "$root/.started" && ln -sfn "$(basename "$root")" "$current" && rm -f "$before"; } 2>/dev/null || current=$root
fi
${program === DESKTOP ? WATCHED_START : ""}exec "$current/node/bin/node" "$current/dist/${program}" "$@"
`;

const windowsStarter = (program) => `@echo off\r
setlocal\r
for %%I in ("%~dp0..") do set "root=%%~fI"\r
for %%I in ("%root%\\..") do set "current=%%~fI\\current"& set "before=%%~fI\\before"\r
if not exist "%current%\\dist\\cli.js" mklink /J "%current%" "%root%" >nul 2>&1\r
if not exist "%current%\\dist\\cli.js" set "current=%root%"\r
${program === DESKTOP ? WATCHED_START_ON_WINDOWS : ""}"%current%\\node\\bin\\node.exe" "%current%\\dist\\${program}" %*\r
`;

/** Packs the folder, and signs the description of the release. Both files together are the update feed. */
export function writeFeed(folder, { version, key }) {
  const target = join(folder, "..");
  const { platform, arch } = process;
  const file = `plenara-${version}-${platform}-${arch}.tar.gz`;
  for (const name of readdirSync(target)) if (name.endsWith(".tar.gz")) rmSync(join(target, name));
  if (!run("tar", ["-czf", join(target, file), "-C", target, basename(folder)])) return false;
  const sha256 = createHash("sha256")
    .update(readFileSync(join(target, file)))
    .digest("hex");
  // One signature covers everything, so that an old archive can't be offered as a new version.
  const text = JSON.stringify([version, platform, arch, file, sha256]);
  const signature = sign(null, Buffer.from(text), key).toString("base64");
  const release = { version, platform, arch, file, sha256, signature };
  writeFileSync(join(target, "latest.json"), `${JSON.stringify(release, null, 2)}\n`);
  return true;
}

export function readSigningKey(path) {
  const key = createPrivateKey(readFileSync(path));
  if (key.asymmetricKeyType !== "ed25519") throw new Error(`${path} holds no Ed25519 key.`);
  const publicKey = createPublicKey(key).export({ format: "der", type: "spki" }).toString("base64");
  return { key, publicKey };
}
