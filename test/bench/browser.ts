import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Browser, BrowserContext, BrowserContextOptions, Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { filePlace, openPlace } from "./place.js";

export interface PageOptions extends BrowserContextOptions {
  /** A second window of the same person: shares storage and clipboard with this page. */
  beside?: Page;
  /** Errors that belong to the flow, as texts that they contain or patterns. */
  expectErrors?: readonly (string | RegExp)[];
}

/** Nothing but the pages under test may use the network, or wait for a graphics card. */
const SWITCHES = [
  "--disable-gpu",
  "--disable-quic",
  "--no-first-run",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost, EXCLUDE *.localhost",
];

/** Some things show with the second poll, and each takes long on a busy machine. */
const LIMIT_MS = 60_000;

const expected = new WeakMap<Page, (string | RegExp)[]>();
let shared: Promise<Browser> | undefined;

/** The browser of this test file: started on first use, ended with the file. */
export function openBrowser(): Promise<Browser> {
  shared ??= launch();
  return shared;
}

async function launch(): Promise<Browser> {
  const place = openPlace({ forFile: true, standIns: [] });
  const { chromium } = await loadPlaywright();
  // The profile lies in the temporary folder of this process, not in that of the browser's environment.
  const { TMPDIR } = process.env;
  process.env.TMPDIR = place.tmpDir;
  const launching = chromium.launch({
    executablePath: findChromium(place.env.PATH ?? ""),
    // The tests serve their own pages, and containers run them as root, where the sandbox can't start.
    chromiumSandbox: false,
    args: SWITCHES,
    env: place.env,
  });
  const browser = await launching.finally(() => {
    process.env.TMPDIR = TMPDIR;
  });
  place.onClose(() => {
    shared = undefined;
    return browser.close();
  });
  return browser;
}

/**
 * Loaded on first use, since most tests that use the bench open no page. It remembers the temporary folder of its
 * first moment, which has to outlast the test.
 */
export async function loadPlaywright() {
  const { TMPDIR } = process.env;
  process.env.TMPDIR = filePlace().tmpDir;
  return import("playwright-core").finally(() => {
    process.env.TMPDIR = TMPDIR;
  });
}

/**
 * Opens a page with storage of its own. It closes after the test, which fails when the page's console showed an
 * error or an error went uncaught.
 */
export async function openPage(url: string, options: PageOptions = {}): Promise<Page> {
  const { beside, expectErrors = [], ...contextOptions } = options;
  const context = beside?.context() ?? (await (await openBrowser()).newContext(contextOptions));
  context.setDefaultTimeout(LIMIT_MS);
  const page = await context.newPage();
  const errors: string[] = [];
  expected.set(page, [...expectErrors]);
  // The test runner would take the page's own "at …" lines for files of the test.
  page.on("pageerror", (error) => errors.push((error.stack ?? error.message).replace(/^\s*at /gm, "  in ")));
  page.on("console", (message) => {
    if (message.type() === "error") errors.push(`${message.text()} (${message.location().url})`);
  });
  onTestFinished(async () => {
    const mine: Page | BrowserContext = beside ? page : context;
    await mine.close();
    const patterns = expected.get(page) ?? [];
    const unexpected = errors.filter((error) => !patterns.some((pattern) => fits(error, pattern)));
    if (unexpected.length > 0) throw new Error(`The page reported errors:\n${unexpected.join("\n")}`);
  });
  await page.goto(url);
  return page;
}

/** From now on such an error of the page does not fail the test. */
export function expectPageError(page: Page, pattern: string | RegExp): void {
  expected.get(page)?.push(pattern);
}

function fits(error: string, pattern: string | RegExp): boolean {
  return typeof pattern === "string" ? error.includes(pattern) : pattern.test(error);
}

function findChromium(searchPath: string): string {
  const names = ["chromium", "chromium-browser", "google-chrome"];
  const paths = searchPath.split(delimiter).flatMap((folder) => names.map((name) => join(folder, name)));
  const found = paths.find((path) => existsSync(path));
  if (!found) throw new Error("Browser flows need Chromium: on Debian, apt-get install chromium.");
  return found;
}
