/*
 * Tests the live check at three levels: the comparison of headings on plain data, the run over
 * several pages with a fake browser, and the measuring itself in a real Chromium against a local
 * service. The fake browser and fixed clock make whole results comparable. The Chromium tests
 * start the program through a shell script in a sandbox, and after each of them the temporary
 * folder is checked for leftover profiles.
 */
import { chmodSync, readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { openSandbox, type Sandbox } from "../../../test/bench/index.js";
import { openService } from "../../../test/bench/service.js";
import { type HeadlessBrowser, openHeadlessChrome } from "./headless-chrome.js";
import { compareHeadings, runLiveCheck } from "./live-check.js";

/**
 * The name ends both URLs, so a fake `measure` can tell from the URL which page and which side it
 * is asked for.
 */
const link = (name: string, base = "http://s") => ({
  name,
  sourceUrl: `${base}/design/${name}`,
  liveUrl: `${base}/live/${name}`,
});
const now = () => new Date(0);
const checkedAt = now().toISOString();

it("reports headings that are missing on the live page, or hidden there and not in the design", () => {
  // "Bread" is visible only in the design, so it counts as hidden. The second "Shop" is reported
  // as missing although the design hides it too. "Later" is hidden on both sides and "Footer"
  // exists only on the live page, so neither is reported.
  const design = [
    { key: "h1 Bread #1", visible: true },
    { key: "h2 Shop", visible: true },
    { key: "h2 Shop #2", visible: false },
    { key: "h3 Later", visible: false },
  ];
  const live = [
    { key: "h1 Bread #1", visible: false },
    { key: "h2 Shop", visible: true },
    { key: "h3 Later", visible: false },
    { key: "h3 Footer", visible: false },
  ];
  expect(compareHeadings(design, live)).toEqual([
    'the heading "Bread" is hidden on the live page.',
    'the heading "Shop" is missing on the live page.',
  ]);
});

describe("runLiveCheck", () => {
  const marks = [{ key: "h1 A", visible: true }];
  const browser = (measure: HeadlessBrowser["measure"]) => ({
    chrome: "chrome",
    now,
    open: async () => ({ measure, close: async () => undefined }),
  });

  it("continues after a page that can't be read", async () => {
    // Page a fails on the design side, so its live page isn't measured and it gives one finding.
    // Page b fails on the live side, and c matches.
    const options = browser(async (url) => {
      if (url.endsWith("/design/a")) throw new Error("gone");
      if (url.endsWith("/live/b")) throw new Error("slow");
      return marks;
    });
    const findings = [
      "a: the published design could not be read (gone).",
      "b: the live page could not be read (slow).",
    ];
    const pages = ["a", "b", "c"];
    expect(
      await runLiveCheck(
        pages.map((name) => link(name)),
        options,
      ),
    ).toEqual({
      state: "fail",
      pages,
      findings,
      checkedAt,
    });
    expect(await runLiveCheck([link("c")], options)).toMatchObject({ state: "pass", findings: [] });
  });

  it("is skipped without a browser, and has no result if the server stops", async () => {
    // `null` and not `undefined`, because a default value replaces only `undefined` and the check
    // would then search for an installed Chrome.
    expect(await runLiveCheck([link("a")], { chrome: null, now })).toEqual({
      state: "skipped",
      pages: ["a"],
      findings: [],
      reason: "Chrome is not installed on this computer",
      checkedAt,
    });
    const server = new AbortController();
    const check = runLiveCheck([link("a")], {
      signal: server.signal,
      ...browser(async () => {
        // Aborts before throwing, as when the browser is closed during a measurement. The error
        // alone would become a finding, and the abort check after the loop makes the run reject
        // instead.
        server.abort();
        throw new Error("The browser has ended.");
      }),
    });
    await expect(check).rejects.toThrow("aborted");
  });
});

describe("Chrome", () => {
  let sandbox: Sandbox;
  let chrome: string;
  let browser: HeadlessBrowser | undefined;
  const write = (script: string) => {
    writeFileSync(chrome, `#!/bin/sh\n${script}\n`);
    chmodSync(chrome, 0o755);
  };
  beforeEach(() => {
    sandbox = openSandbox({ apply: true });
    chrome = join(sandbox.binDir, "google-chrome");
    // `exec` replaces the shell, so Chromium keeps the process id and the open pipes that the
    // caller set up.
    write('exec /usr/bin/chromium --no-sandbox "$@"');
  });
  afterEach(async () => {
    await browser?.close();
    // Also covers a failed start, which has to delete its profile itself.
    expect(readdirSync(sandbox.tmpDir).filter((name) => name.startsWith("voxbury-"))).toEqual([]);
  });

  it("measures which headings a visitor sees, and reports pages that can't be read", async () => {
    // The first "Shop" has an opacity of .04, below the script's threshold of 0.05, and the blank
    // h3 is left out. `/busy` blocks its own scripts after 50 ms, and the image of `/slow` never
    // arrives, so its load event doesn't fire.
    const site = await openService([
      [
        "GET /design",
        () => ({
          text: `<!doctype html><h1>  Fresh <b>bread</b></h1><h2 style="opacity:.04">Shop</h2><h2>Shop</h2>
            <div style="height:3000px"></div><h3 style="visibility:hidden">Far</h3><h3> </h3>`,
        }),
      ],
      ["GET /alert", () => ({ text: "<h1>Sale</h1><script>setTimeout(() => alert(1)); </script>" })],
      ["GET /busy", () => ({ text: "<h1>Busy</h1><script>setTimeout(() => { for (;;); }, 50)</script>" })],
      ["GET /slow.png", () => ({ silent: true })],
      ["GET /slow", () => ({ text: '<h1>Slow</h1><img src="/slow.png">' })],
    ]);
    // Settling for 100 ms lets the endless loop of `/busy` begin before the script is evaluated,
    // so that page runs into the measuring limit.
    browser = await openHeadlessChrome(chrome, {
      settleMs: 100,
      loadLimitMs: 15_000,
      measureLimitMs: 20_000,
    });
    const { measure } = browser;
    const [design, alert, ...failures] = await Promise.allSettled(
      ["design", "alert", "gone", "busy", "slow"].map((path) => measure(`${site.url}/${path}`)),
    );
    expect(design).toMatchObject({
      value: [
        { key: "h1 Fresh bread", visible: true },
        { key: "h2 Shop", visible: false },
        { key: "h2 Shop #2", visible: true },
        { key: "h3 Far", visible: false },
      ],
    });
    expect(alert).toMatchObject({ value: [{ key: "h1 Sale", visible: true }] });
    // A page that was read after all gives `false` here, so the comparison fails.
    expect(failures.map((failure) => failure.status === "rejected" && failure.reason.message)).toEqual([
      `${site.url}/gone answered 404`,
      `the check could not read ${site.url}/busy`,
      `${site.url}/slow did not finish loading`,
    ]);
    // With the service closed, the same URL now refuses the connection, which tests a failed
    // navigation.
    await site.close();
    await expect(measure(`${site.url}/design`)).rejects.toThrow("did not load: net::ERR_CONNECTION_REFUSED");
  });

  it("reports that it didn't start", async () => {
    write("exit 1");
    await expect(openHeadlessChrome(chrome)).rejects.toThrow("Chrome did not start");
  });
});
