/*
 * Checks three outcomes of updating the packaged desktop application: installed at the next start,
 * installed at once by a restart, and refused because the download is damaged. beforeAll starts
 * the feed's web server first, because its port and the public key go into the package, which is
 * then built once as version 1.0.0. Installed copies and newer versions derive from that build,
 * and the newer ones are signed with the matching private key. The tests share the feed folder, so
 * a version number must not be published twice. In two tests an agent works on across the
 * restarts.
 */
import { execFileSync } from "node:child_process";
import { generateKeyPairSync } from "node:crypto";
import {
  createReadStream,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:http";
import { join } from "node:path";
import { stop } from "esbuild";
import type { Page } from "playwright-core";
import { beforeAll, expect, it } from "vitest";
import { writeFeed, writePackage } from "../../scripts/package-parts.mjs";
import {
  agentEvent,
  apiOf,
  type Desktop,
  fileSandbox,
  freePort,
  isAlive,
  openSandbox,
  openScreen,
  releaseAgent,
  type Screen,
  startDesktop,
} from "../bench/index.js";
import { openSite, waitForColumn } from "./session-server.js";

const TITLE = "Plenara";
const PATIENCE = { timeout: 30_000 };
const { privateKey, publicKey } = generateKeyPairSync("ed25519");
const feed = join(fileSandbox().root, "feed");
/**
 * The path of the 1.0.0 build. beforeAll sets it, so copyBuild can't be used earlier.
 */
let first = "";

/** Copies the build, and gives the copy another version. */
function copyBuild(folder: string, version: string): string {
  // The copy consists of hard links (-l), so its files are shared with the first build. A file
  // must therefore be removed before another is written at its path. The target folder must not
  // exist yet, or cp would put the copy inside it.
  execFileSync("cp", ["-al", first, folder]);
  const path = join(folder, "package.json");
  const manifest = JSON.parse(readFileSync(path, "utf8"));
  // Writing without removing the file first would change the version in the first build too.
  rmSync(path);
  writeFileSync(path, JSON.stringify({ ...manifest, version }));
  return folder;
}

/**
 * Puts a copy of the build into the feed folder and lets writeFeed describe and sign it. A broken
 * version has a program that throws as soon as it loads. It can be downloaded and installed like a
 * good one, but ends with exit code 1, which readFailure looks for in the log.
 */
function publish(version: string, { isBroken = false } = {}): void {
  const folder = copyBuild(join(feed, `plenara-${version}`), version);
  const program = join(folder, "dist", "desktop.js");
  if (isBroken) {
    // The program is a hard link as well. Overwriting it in place would break the installed copies
    // along with this one.
    rmSync(program);
    writeFileSync(program, 'throw new Error("no such library");');
  }
  writeFeed(folder, { version, key: privateKey });
}

/** Checks and closes the message that a newer version did not start. */
async function readFailure(desktop: Desktop, screen: Screen, version: string): Promise<void> {
  const box = await desktop.page("Update failed");
  await box.getByText(`Plenara ${version} did not start, so 1.0.0 runs again.`).waitFor();
  // [^]* also matches line breaks, so the program's own error may follow some lines after the exit
  // code.
  expect(desktop.log()).toMatch(new RegExp(`${version} did not start: exit code 1\\n[^]*no such library`));
  // Return goes to the window that is active, so the message must have the focus before the key is
  // pressed.
  await expect.poll(() => screen.activeWindow(), PATIENCE).toBe("Update failed");
  await screen.press("Return");
}

const offerOf = (page: Page, version: string) =>
  page.getByRole("dialog", { name: `Plenara ${version} is ready to install.` });

async function answerOffer(desktop: Desktop, version: string, answer: string): Promise<void> {
  await offerOf(await desktop.page(TITLE), version)
    .getByRole("button", { name: answer })
    .click();
}

/**
 * Types like a user who looks at the keyboard and doesn't see the offer. Returns the text in their field afterwards.
 */
async function typeOverOffer(
  desktop: Desktop,
  screen: Screen,
  version: string,
  first: string,
): Promise<string> {
  const page = await desktop.page(TITLE);
  const search = page.getByPlaceholder("Search projects");
  await search.click();
  await offerOf(page, version).waitFor();
  await screen.press(first);
  // One stray key must neither accept the offer nor close it.
  expect(await offerOf(page, version).isVisible()).toBe(true);
  // After Return, the rest begins with a space, and the field must keep that space too. After the
  // arrow key, the field must hold the whole of "and so on".
  await screen.type(first === "Return" ? " that goes on" : "and so on");
  await screen.press("Return");
  expect(await offerOf(page, version).count()).toBe(0);
  expect(desktop.log()).toContain(`update ${version} deferred; will install on next quit`);
  return search.inputValue();
}

/**
 * Asks the server for its version. The call rejects while nothing listens on the port, so the
 * polls turn a rejection into an empty text and try again.
 */
async function version(port: number): Promise<unknown> {
  const answer = await fetch(`http://127.0.0.1:${port}/api/health`);
  return (await answer.json()).version;
}

beforeAll(async () => {
  mkdirSync(feed);
  const server = createServer((request, response) => {
    // A file that doesn't exist breaks the connection instead of giving an answer with an error
    // status.
    createReadStream(join(feed, request.url ?? ""))
      .on("error", () => response.destroy())
      .pipe(response);
  });
  const port = await freePort();
  await new Promise<void>((resolve) => server.listen(port, "127.0.0.1", resolve));
  fileSandbox().onClose(() => server.close());
  first = join(fileSandbox().root, "first");
  await writePackage(first, {
    version: "1.0.0",
    feed: {
      url: `http://127.0.0.1:${port}/`,
      publicKey: publicKey.export({ format: "der", type: "spki" }).toString("base64"),
    },
  });
  // esbuild keeps a service process running after a build, and no later step here needs it.
  await stop();
});

it("installs an update at the next start, while an agent keeps working", async () => {
  const site = await openSite();
  const screen = await openScreen(site.sandbox);
  const home = join(site.sandbox.root, "app");
  mkdirSync(home);
  copyBuild(join(home, "plenara-1.0.0"), "1.0.0");
  const starter = join("bin", "plenara-desktop");
  // The agent works until releaseAgent says "go", and only then replies. Until that moment its
  // card can't reach the review column.
  const cardId = await site.addCard({ prompt: "until: go\nreply: Fixed." });

  publish("9.9.9", { isBroken: true });
  let desktop = await startDesktop(site.sandbox, screen, {
    command: join(home, "plenara-1.0.0", starter),
  });
  const { port } = desktop;
  const api = apiOf({ url: `http://127.0.0.1:${port}` });
  await desktop.page(TITLE);
  await expect.poll(() => version(port).catch(() => ""), PATIENCE).toBe("1.0.0");
  await api.session.start.mutate({ slug: "site", cardId });
  await agentEvent(site.sandbox.agentDir, "turn");

  // In the first round 9.9.9 is put off, fails at the next start, and 1.0.0 comes back. In the
  // second round that 1.0.0 offers 10.0.0, which does start.
  for (const next of ["9.9.9", "10.0.0"]) {
    if (next === "9.9.9") expect(await typeOverOffer(desktop, screen, next, "Return")).toBe(" that goes on");
    // The arrow was meant for the caret, but moves to a button of the offer.
    else expect(await typeOverOffer(desktop, screen, next, "Left")).toBe("and so on");
    // Published only after 9.9.9 was put off, so the coming quit still installs 9.9.9, and 10.0.0
    // is left for the second round.
    if (next === "9.9.9") publish("10.0.0");
    await screen.closeWindow(TITLE);
    expect(await desktop.ended).toMatchObject({ code: 0 });
    // The link already points to the new version when the process has ended, before anything is
    // started through it.
    expect(realpathSync(join(home, "current"))).toBe(join(home, `plenara-${next}`));
    desktop = await startDesktop(site.sandbox, screen, {
      command: join(home, "current", starter),
      port,
    });
    if (next === "9.9.9") await readFailure(desktop, screen, next);
    await desktop.page(TITLE);
    await expect.poll(() => version(port).catch(() => ""), PATIENCE).toBe(next === "9.9.9" ? "1.0.0" : next);
  }

  releaseAgent(site.sandbox.agentDir, "go");
  await waitForColumn(site, cardId, "review");
  // The folder of the failed 9.9.9 must be gone. The order below is that of text: "." sorts before
  // "0", so 1.0.0 comes before 10.0.0.
  const oldNames = readdirSync(home).filter((name) => /^plenara-/.test(name));
  expect(oldNames.sort()).toEqual(["plenara-1.0.0", "plenara-10.0.0"]);
  // This process is the older version. It has started the new one, and passes the signal on to it.
  desktop.child.kill("SIGTERM");
  expect(await desktop.ended).toMatchObject({ code: 0 });
  expect(existsSync(join(site.sandbox.dataDir, "owner.json"))).toBe(false);
});

it("restarts at once if the user chooses that, while an agent keeps working", async () => {
  const site = await openSite();
  const { sandbox } = site;
  const cardId = await site.addCard({ prompt: "until: go\nreply: Fixed." });
  const screen = await openScreen(sandbox);
  const home = join(sandbox.root, "app");
  mkdirSync(home);
  const command = join(copyBuild(join(home, "plenara-1.0.0"), "1.0.0"), "bin", "plenara-desktop");
  publish("9.9.6", { isBroken: true });
  let desktop = await startDesktop(sandbox, screen, { command });
  await offerOf(await desktop.page(TITLE), "9.9.6").waitFor();
  const api = apiOf({ url: `http://127.0.0.1:${desktop.port}` });
  await api.session.start.mutate({ slug: "site", cardId });
  await agentEvent(sandbox.agentDir, "turn");
  await answerOffer(desktop, "9.9.6", "Restart now");
  expect(await desktop.ended).toMatchObject({ code: 0 });
  // The process that startDesktop started has ended, but the windows and the log of its successor
  // are still reached through the same object.
  await readFailure(desktop, screen, "9.9.6");
  await screen.closeWindow(TITLE);
  // The promise in desktop.ended has already settled for the first process, so the removal of
  // owner.json has to show that the successor has ended.
  await expect.poll(() => existsSync(join(sandbox.dataDir, "owner.json")), PATIENCE).toBe(false);
  // One occurrence splits the log into two parts. The failed version was thus announced once, and
  // not again after the return to 1.0.0.
  expect(desktop.log().split("update available: 9.9.6")).toHaveLength(2);

  publish("9.9.7");
  desktop = await startDesktop(sandbox, screen, { command });
  await answerOffer(desktop, "9.9.7", "Restart now");
  expect(await desktop.ended).toMatchObject({ code: 0 });
  await expect.poll(() => version(desktop.port).catch(() => ""), PATIENCE).toBe("9.9.7");
  await desktop.page(TITLE);
  releaseAgent(sandbox.agentDir, "go");
  await waitForColumn(site, cardId, "review");
  // Has to be read before the window closes, because the file disappears when the server ends.
  const { pid } = JSON.parse(readFileSync(join(sandbox.dataDir, "owner.json"), "utf8"));
  await screen.closeWindow(TITLE);
  await expect.poll(() => isAlive(pid), PATIENCE).toBe(false);
});

it("doesn't install a damaged download", async () => {
  publish("9.9.8");
  const { file } = JSON.parse(readFileSync(join(feed, "latest.json"), "utf8"));
  const archive = readFileSync(join(feed, file));
  // Flips the lowest bit of the middle byte: in an archive of 1001 bytes, that is the byte at
  // index 500. The length stays the same, so only the content shows the damage, while latest.json
  // still describes the good archive.
  archive[archive.length >> 1] = (archive[archive.length >> 1] ?? 0) ^ 1;
  writeFileSync(join(feed, file), archive);
  const sandbox = openSandbox();
  const screen = await openScreen(sandbox);
  const home = join(sandbox.root, "app");
  mkdirSync(home);
  const command = join(copyBuild(join(home, "plenara-1.0.0"), "1.0.0"), "bin", "plenara-desktop");
  const desktop = await startDesktop(sandbox, screen, { command });
  await expect
    .poll(() => desktop.log(), PATIENCE)
    .toContain("update error: the download of version 9.9.8 is damaged");
  expect(existsSync(join(home, "plenara-9.9.8"))).toBe(false);
  await desktop.page(TITLE);
  await screen.closeWindow(TITLE);
  await desktop.ended;
  // Checked after the end, because quitting is the moment when a waiting update would be
  // installed.
  expect(realpathSync(join(home, "current"))).toBe(join(home, "plenara-1.0.0"));
});
