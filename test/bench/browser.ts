import { existsSync } from "node:fs";
import { delimiter, join } from "node:path";
import type { Browser, BrowserContext, BrowserContextOptions, Page } from "playwright-core";
import { onTestFinished } from "vitest";
import { fileSandbox, openSandbox } from "./sandbox.js";

export interface PageOptions extends BrowserContextOptions {
  /** Opens a second window of the same user, which shares storage and clipboard with this page. */
  beside?: Page;
  /** Errors that the test expects, as patterns or as parts of their text. */
  expectErrors?: readonly (string | RegExp)[];
}

/**
 * Pages can only reach this machine, the browser sends no requests of its own, and no test waits for a graphics card.
 */
const SWITCHES = [
  "--disable-gpu",
  "--disable-quic",
  "--no-first-run",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1, EXCLUDE localhost, EXCLUDE *.localhost",
];

/** Long, because some changes only appear with the second poll, and a busy machine takes a while for that. */
const LIMIT_MS = 60_000;

const expected = new WeakMap<Page, (string | RegExp)[]>();
let shared: Promise<Browser> | undefined;

/** Returns the browser of this test file. Starts on first use, and ends with the file. */
export function openBrowser(): Promise<Browser> {
  shared ??= launch();
  return shared;
}

async function launch(): Promise<Browser> {
  const sandbox = openSandbox({ forFile: true, standIns: [] });
  const { chromium } = await loadPlaywright();
  // Playwright creates the profile in the temporary folder of this process, not in that of the browser's environment.
  const { TMPDIR } = process.env;
  process.env.TMPDIR = sandbox.tmpDir;
  const launching = chromium.launch({
    executablePath: findChromium(sandbox.env.PATH ?? ""),
    // Containers run the tests as root, where Chromium's sandbox can't start. The tests only open their own pages.
    chromiumSandbox: false,
    args: SWITCHES,
    env: sandbox.env,
  });
  const browser = await launching.finally(() => {
    process.env.TMPDIR = TMPDIR;
  });
  sandbox.onClose(() => {
    shared = undefined;
    return browser.close();
  });
  return browser;
}

/**
 * Loads Playwright on first use, because most tests open no page. Playwright keeps using the temporary folder that was
 * set when it was loaded. So this sets the test file's, which exists longer than that of a single test.
 */
export async function loadPlaywright() {
  const { TMPDIR } = process.env;
  process.env.TMPDIR = fileSandbox().tmpDir;
  return import("playwright-core").finally(() => {
    process.env.TMPDIR = TMPDIR;
  });
}

/**
 * Opens a page with its own storage, and closes it after the test. The test fails if the page logged an error or threw
 * one that nothing caught.
 */
export async function openPage(url: string, options: PageOptions = {}): Promise<Page> {
  const { beside, expectErrors = [], ...contextOptions } = options;
  const context = beside?.context() ?? (await (await openBrowser()).newContext(contextOptions));
  context.setDefaultTimeout(LIMIT_MS);
  const page = await context.newPage();
  const errors: string[] = [];
  expected.set(page, [...expectErrors]);
  // Otherwise the test runner would read the page's own "at …" lines as files of the test.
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

/** Errors on the page that match the pattern don't fail the test, even if they came before this call. */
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
