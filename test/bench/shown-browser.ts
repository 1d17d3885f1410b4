import { join } from "node:path";
import type { Page } from "playwright-core";
import { loadPlaywright } from "./browser.js";
import { openScreen, type Screen } from "./desktop.js";
import { startProgram } from "./program.js";
import { openSandbox } from "./sandbox.js";

/**
 * Opens a browser window on a virtual screen, to test with real keys. The browser's own shortcuts don't work if
 * Playwright sends the keys to a page.
 */
export async function openShownBrowser(url: string): Promise<{ page: Page; screen: Screen }> {
  const sandbox = openSandbox({ standIns: [] });
  const screen = await openScreen(sandbox);
  const program = startProgram(
    sandbox,
    [
      // Containers run the tests as root, where Chromium's sandbox can't start.
      ...[
        "--no-sandbox",
        "--disable-gpu",
        "--no-first-run",
        "--disable-sync",
        "--disable-background-networking",
      ],
      "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE 127.0.0.1",
      ...[`--user-data-dir=${join(sandbox.tmpDir, "profile")}`, "--remote-debugging-port=0"],
      ...["--window-size=1500,950", url],
    ],
    { command: "chromium", env: { DISPLAY: screen.display } },
  );
  await program.waitForOutput(/ws:\/\/\S+/);
  const address = /ws:\/\/\S+/.exec(program.stderr())?.[0] ?? "";
  const { chromium } = await loadPlaywright();
  const browser = await chromium.connectOverCDP(address);
  const page = browser.contexts()[0]?.pages()[0];
  if (!page) throw new Error("The browser opened no page.");
  return { page, screen };
}
