/*
 * Runs the updater and the first start of a new version against real folders, links, archives and
 * child processes in a temporary directory. `install` lays out version 1.0.0 as the running build,
 * packs and signs the offered version, and serves both the release and its archive from a local
 * HTTP server. The tests then call `check`, `download` and `putInPlace` or `quitAndInstall` in
 * that order, and look at which folders exist and where the links `current` and `before` lead. The
 * last group puts a build on trial directly and compares what `startNewVersion` returns.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { describe, expect, it, onTestFinished } from "vitest";
import { fileSandbox, freePort } from "../../test/bench/index.js";
import { signedText } from "./feed.js";
import { startNewVersion } from "./first-start.js";
import { installationOf, putOnTrial } from "./installation.js";
import { createUpdater } from "./updater.js";

/**
 * `install` signs the release with the private half and hands the public half to the updater
 * through `getFeed`. Both must come from the same pair, or `download` would reject before it
 * fetches the archive.
 */
const keys = generateKeyPairSync("ed25519");
const { platform, arch } = process;

/** Creates a build that only prints its version, and notes which build was started. */
function makeBuild(home: string, version: string, { cli = `console.log("${version}")`, desktop = "" } = {}) {
  // The updater looks for exactly this folder name inside the unpacked archive, and uses it again
  // for the installed version.
  const folder = join(home, `plenara-${version}`);
  for (const name of ["dist", "bin", "node/bin"]) mkdirSync(join(folder, name), { recursive: true });
  // The build needs a Node of its own, because the updater runs the new version with it. A link is
  // enough: tar packs the link, not the binary, so the archives stay small.
  symlinkSync(process.execPath, join(folder, "node", "bin", "node"));
  writeFileSync(join(folder, "package.json"), JSON.stringify({ version }));
  // `download` runs this file with `--version` and accepts the build only if the trimmed output
  // equals the version, which is what the default program prints.
  writeFileSync(join(folder, "dist", "cli.js"), cli);
  writeFileSync(join(folder, "dist", "desktop.js"), desktop);
  // The shell reads PLENARA_MARK when the script runs, whereas the version is filled in here. The
  // marker file therefore names the build whose starter ran last.
  writeFileSync(join(folder, "bin", "plenara-desktop"), `#!/bin/sh\necho ${version} > "$PLENARA_MARK"\n`, {
    mode: 0o755,
  });
  return folder;
}

/** Installs version 1.0.0, with a feed that offers another one. */
async function install(offered: string, { cutShort = false, cli = undefined as string | undefined } = {}) {
  const root = mkdtempSync(join(fileSandbox().tmpDir, "u-"));
  const home = join(root, "home");
  makeBuild(home, "1.0.0");
  symlinkSync("plenara-1.0.0", join(home, "current"));
  const file = "next.tar.gz";
  makeBuild(join(root, "feed"), offered, { cli });
  // With `-C`, the archive's top entry is `plenara-2.0.0` and not a longer path, so it unpacks
  // directly into the updater's work folder.
  execFileSync("tar", ["-czf", join(root, file), "-C", join(root, "feed"), `plenara-${offered}`]);
  const archive = readFileSync(join(root, file));
  const sha256 = createHash("sha256").update(archive).digest("hex");
  const release = { version: offered, platform, arch, file, sha256 };
  // Ed25519 takes no separate digest, hence the null. The text is built from the release before
  // the signature is added to it.
  const signature = sign(null, Buffer.from(signedText(release)), keys.privateKey).toString("base64");

  const port = await freePort();
  const server = createServer((request, response) => {
    // Any other path gets the archive. With `cutShort`, the header promises the full length but
    // the connection breaks after 50 bytes, so the client sees an error and not a short file that
    // ended normally.
    if (request.url === "/latest.json") response.end(JSON.stringify({ ...release, signature }));
    else if (!cutShort) response.end(archive);
    else
      response
        .writeHead(200, { "content-length": archive.length })
        .write(archive.subarray(0, 50), () => response.destroy());
  });
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  // `close` only stops new connections and waits for those in use, so they are closed as well.
  onTestFinished(() => void server.close().closeAllConnections());

  // The updater spawns the starter without an `env` of its own, so the script inherits this value
  // from the test process.
  process.env.PLENARA_MARK = join(root, "started");
  const log: string[] = [];
  const publicKey = keys.publicKey.export({ format: "der", type: "spki" }).toString("base64");
  const updater = createUpdater({
    // An installed build knows itself by this path.
    root: join(home, "current"),
    version: "1.0.0",
    getFeed: () => ({ url: `http://127.0.0.1:${port}/`, publicKey }),
    log: (line) => log.push(line),
    // `quitAndInstall` ends with this call. Here it does nothing, so the test goes on and can look
    // at the result.
    endProcess: () => undefined,
  });
  // The starter is detached, so tests poll this. It gives an empty string until the script has
  // written its version.
  const started = () =>
    existsSync(join(root, "started")) ? readFileSync(join(root, "started"), "utf8").trim() : "";
  // `realpathSync` resolves every link in the path, so comparing it with `join(home, ...)` works
  // only while the sandbox's own path contains no link.
  return { home, updater, log, started, current: () => realpathSync(join(home, "current")) };
}

describe("createUpdater", () => {
  it("installs a newer build when the process ends, and starts it", async () => {
    const { home, updater, started, current } = await install("2.0.0");
    const update = await updater.check();
    await update?.download();
    // A download only prepares the folder. The link moves when the process quits.
    expect(current()).toBe(join(home, "plenara-1.0.0"));
    // A version that was downloaded is no longer new.
    expect(await updater.check()).toBeNull();
    updater.quitAndInstall();
    expect(current()).toBe(join(home, "plenara-2.0.0"));
    // The previous version is started, because it starts the new one and takes over again if that fails.
    await expect.poll(started).toBe("1.0.0");
    expect(realpathSync(join(home, "before"))).toBe(join(home, "plenara-1.0.0"));
  });

  it("starts the old build again if the new one can't be installed", async () => {
    const { home, updater, log, started, current } = await install("2.0.0");
    await (await updater.check())?.download();
    // The update still counts as ready, but its folder is gone, so putting it on trial throws.
    // `quitAndInstall` noted beforehand that an update was ready, and therefore still starts a
    // build.
    rmSync(join(home, "plenara-2.0.0"), { recursive: true });
    updater.quitAndInstall();
    expect(log.at(-1)).toMatch(/^update error: .*plenara-2\.0\.0 is gone$/);
    expect(current()).toBe(join(home, "plenara-1.0.0"));
    await expect.poll(started).toBe("1.0.0");
  });

  it("ignores an older build", async () => {
    expect(await (await install("0.9.0")).updater.check()).toBeNull();
  });

  it("ignores a build that has failed here, and one whose program doesn't run", async () => {
    const { home, updater, current } = await install("2.0.0");
    // This download succeeds, because the list of failed versions is written only afterwards.
    // `putInPlace` has to look at the list again and leave the link alone.
    await (await updater.check())?.download();
    // An application with another data directory has seen this version fail.
    writeFileSync(join(home, "failed-versions"), "1.9.0\n2.0.0\n");
    updater.putInPlace();
    expect(current()).toBe(join(home, "plenara-1.0.0"));
    const again = await install("2.0.0");
    writeFileSync(join(again.home, "failed-versions"), "2.0.0\n");
    expect(await again.updater.check()).toBeNull();

    // The program throws, so its exit code isn't 0 and its stderr ends up in the error. The
    // pattern needs the `s` flag because that output has several lines.
    const broken = await install("2.0.0", { cli: "throw new Error('no such library')" });
    const update = await broken.updater.check();
    await expect(update?.download()).rejects.toThrow(/^version 2\.0\.0 does not run .*no such library/s);
    // The build is tested in the work folder and renamed only if it runs, so a broken one never
    // gets the final name.
    expect(existsSync(join(broken.home, "plenara-2.0.0"))).toBe(false);
  });

  it("leaves nothing of an interrupted download", async () => {
    const { home, updater } = await install("2.0.0", { cutShort: true });
    const update = await updater.check();
    await expect(update?.download()).rejects.toThrow();
    expect(existsSync(join(home, "plenara-2.0.0"))).toBe(false);
    // The work folder is removed too, even though the download failed.
    expect(readdirSync(home).sort()).toEqual(["current", "plenara-1.0.0"]);
  });

  it("removes what a process left that ended during a download", async () => {
    const { home, updater } = await install("2.0.0");
    // `spawnSync` returns after the process has ended, so its id belongs to no running process and
    // the folder named after it counts as abandoned.
    const { pid } = spawnSync("true");
    mkdirSync(join(home, `.update-${pid}-1.5.0`));
    await (await updater.check())?.download();
    expect(readdirSync(home).sort()).toEqual(["current", "plenara-1.0.0", "plenara-2.0.0"]);
  });

  it("neither replaces nor removes what another application has installed in the meantime", async () => {
    const { home, updater, current } = await install("2.0.0");
    const update = await updater.check();
    // Version 3.0.0 arrives between the check and the download. As 2.0.0 isn't above it,
    // `putInPlace` must not move the link. `realpathSync` would throw if the cleanup after the
    // download had removed 3.0.0.
    const later = makeBuild(home, "3.0.0");
    rmSync(join(home, "current"));
    symlinkSync("plenara-3.0.0", join(home, "current"));
    await update?.download();
    updater.putInPlace();
    expect(current()).toBe(later);
  });

  it("lets the running version watch the new one, even if another application has installed a broken one", async () => {
    const { home, updater, current } = await install("2.0.0");
    // Now `current` leads to the broken 1.9.0, while the updater still belongs to 1.0.0.
    // Installing 2.0.0 must leave 1.0.0 in `before`, because 1.9.0 couldn't take over again.
    putOnTrial(installationOf(join(home, "current")), makeBuild(home, "1.9.0", { desktop: "throw 1" }));
    await (await updater.check())?.download();
    updater.putInPlace();
    expect(current()).toBe(join(home, "plenara-2.0.0"));
    expect(realpathSync(join(home, "before"))).toBe(join(home, "plenara-1.0.0"));
  });

  it("keeps what another application has installed and started in the meantime", async () => {
    // The other application does this while our own copy is being tested.
    const cli = `
      const { mkdirSync, rmSync, symlinkSync, writeFileSync } = require("node:fs");
      const home = __dirname + "/../../..";
      mkdirSync(home + "/plenara-2.0.0/dist", { recursive: true });
      writeFileSync(home + "/plenara-2.0.0/dist/cli.js", "theirs");
      rmSync(home + "/current");
      symlinkSync("plenara-2.0.0", home + "/current");
      console.log("2.0.0");`;
    // The program runs in `dist` of the copy inside the work folder, so three levels up is `home`.
    // It prints the right version, so the copy passes its test, and only the second look at the
    // folder keeps the updater from replacing it.
    const { home, updater } = await install("2.0.0", { cli });
    await (await updater.check())?.download();
    expect(readFileSync(join(home, "plenara-2.0.0/dist/cli.js"), "utf8")).toBe("theirs");
  });

  it("downloads a version once for several requests at the same time", async () => {
    const { home, updater, current } = await install("2.0.0");
    // Both checks finish before either download starts. The second download must join the first,
    // because both would use the same work folder, named after the process id and version, and
    // delete each other's files.
    const updates = await Promise.all([updater.check(), updater.check()]);
    await Promise.all(updates.map((update) => update?.download()));
    updater.putInPlace();
    expect(current()).toBe(join(home, "plenara-2.0.0"));
  });
});

describe("startNewVersion", () => {
  // Stands in for a window that has loaded: it removes the link `before`, which lies two levels
  // above `dist`.
  const seen = 'require("node:fs").rmSync(__dirname + "/../../before");';

  it.each([
    ["comes back for one that fails", 'throw new Error("no such library")', { failedVersion: "2.0.0" }],
    ["comes back for one that shows no window", "setInterval(() => {}, 1000)", { failedVersion: "2.0.0" }],
    ["ends with one that its user closed at once", "", { exitCode: 0 }],
    ["ends with one that worked, and crashed later", `${seen} process.exit(3)`, { exitCode: 3 }],
  ])("%s", async (_, desktop, outcome) => {
    const home = mkdtempSync(join(fileSandbox().tmpDir, "u-"));
    const root = makeBuild(home, "1.0.0");
    const next = makeBuild(home, "2.0.0", { desktop });
    putOnTrial(installationOf(root), next);
    const log: string[] = [];
    // The build that never ends has to run into the limit, so it gets 100 ms. The others get a
    // minute, so that a slow computer doesn't turn them into failures.
    const limitMs = desktop.startsWith("setInterval") ? 100 : 60_000;
    const start = () => startNewVersion({ root, limitMs, log: (line) => log.push(line) });
    expect(await start()).toEqual(outcome);
    const isBack = "failedVersion" in outcome;
    expect(realpathSync(join(home, "current"))).toBe(isBack ? root : next);
    // Only the empty program leaves `before` in place: it ends with code 0 but never showed a
    // window. In the other cases, either the old version came back or the program removed the link
    // itself.
    expect(existsSync(join(home, "before"))).toBe(desktop === "");
    // The log must say why.
    if (desktop.startsWith("throw")) expect(log.at(-1)).toMatch(/exit code 1\n.*no such library/s);
    // Once the old version is back, there is nothing left on trial, so another start must not try
    // 2.0.0 again.
    if (isBack) expect(await start()).toBeNull();
  });
});
