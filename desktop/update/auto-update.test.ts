/*
 * Checks who gets automatic updates, how the restart prompt is worded on each platform, and what
 * happens between finding an update and installing it. Stub functions play the updater, the user
 * and the shutdown, so nothing is really downloaded or installed. The outcome is read from
 * returned values, collected log lines or the list of windows that asked.
 */
import { describe, expect, it } from "vitest";
import {
  type AutoUpdateOptions,
  autoUpdateEnabled,
  checkForUpdate,
  restartPromptDetail,
  setupAutoUpdate,
} from "./auto-update.js";

/**
 * Updates are on under these circumstances. A row changes at most one of them, so a false result
 * comes from that change alone.
 */
const installed = { isPackaged: true, feedPresent: true, serverMode: "boot", env: {} } as const;

it.each([
  ["an installed build that is the server", {}, true],
  ["a checkout", { isPackaged: false }, false],
  ["a build without a feed", { feedPresent: false }, false],
  ["a window on another server", { serverMode: "join" }, false],
  ["who said no", { env: { PLENARA_NO_AUTO_UPDATE: "1" } }, false],
  ["who said something else", { env: { PLENARA_NO_AUTO_UPDATE: "true" } }, true],
] as const)("updates %s: %o", (_, change, answer) => {
  expect(autoUpdateEnabled({ ...installed, ...change })).toBe(answer);
});

it.each([
  ["win32", 1, /^1 running session will end\./],
  ["win32", 3, /^3 running sessions will end\./],
  ["win32", 0, /^Restart now to update/],
  ["darwin", 3, /^Restart now to update/],
] as const)("explains on %s what a restart does to %i sessions", (platform, running, text) => {
  expect(restartPromptDetail(running, platform)).toMatch(text);
});

describe("checkForUpdate", () => {
  // The stubbed installation writes into the same list as the log, so the expected arrays also
  // prove that it comes after the shutdown line.
  async function check(change: Partial<AutoUpdateOptions>, download = async () => undefined) {
    const lines: string[] = [];
    await checkForUpdate({
      updater: {
        check: async () => ({ version: "2.0.0", download }),
        quitAndInstall: () => lines.push("installed"),
      },
      enabled: true,
      log: (line) => lines.push(line),
      runningSessionCount: async () => 0,
      askToRestart: async () => true,
      shutdownForUpdate: async () => true,
      ...change,
    });
    // Drops "update available: 2.0.0", which is logged first in each of these cases.
    return lines.slice(1);
  }
  const deferred = "update 2.0.0 deferred; will install on next quit";
  const startLine = "installing update 2.0.0: shutting down sessions";

  it.each<[string, Partial<AutoUpdateOptions>, string[]]>([
    ["restarts", {}, [startLine, "installed"]],
    ["waits for the next quit", { askToRestart: async () => false }, [deferred]],
    ["stays with unsaved text", { shutdownForUpdate: async () => false }, [startLine, deferred]],
  ])("%s if the user wants that", async (_, change, lines) => {
    expect(await check(change)).toEqual(lines);
  });

  it("leaves the question to the window that takes over during the download", async () => {
    const asked: string[] = [];
    let arrive: () => void = () => undefined;
    const download = new Promise<void>((resolve) => {
      arrive = resolve;
    });
    const start = (name: string) =>
      setupAutoUpdate({
        updater: {
          check: async () => ({ version: "2.0.0", download: () => download }),
          quitAndInstall: () => undefined,
        },
        enabled: true,
        log: () => undefined,
        runningSessionCount: async () => 0,
        // `push` returns the new length, at least 1, so this notes who asked and always answers
        // "Later".
        askToRestart: async () => asked.push(name) === 0,
        shutdownForUpdate: async () => true,
      });
    // The first check starts at once and is stopped while its download is still pending. It looks
    // at the stop flag only after the download, and then ends without asking.
    start("before the sign-out")();
    const stop = start("after it");
    arrive();
    await expect.poll(() => asked).toEqual(["after it"]);
    stop();
  });

  it("says why an update is refused", async () => {
    const refuse = () => Promise.reject(new Error("no"));
    expect(await check({}, refuse)).toEqual(["update error: no"]);
  });
});
