import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { startProgram } from "./program.js";
import { openSandbox } from "./sandbox.js";

export interface PlainBrowser {
  page: Page;
  /** Ends the browser. Returns the hosts that it looked up or connected to. */
  hostsAsked(): Promise<string[]>;
}

/**
 * Opens a browser as users start it. The browser of `openPage` never looks up a name in advance, so it would not notice
 * a page that reveals one. Use hosts that end with ".localhost": the browser resolves them itself, but still logs them.
 */
export async function openPlainBrowser(url: string): Promise<PlainBrowser> {
  const sandbox = openSandbox({ standIns: [] });
  const log = join(sandbox.tmpDir, "network.json");
  const program = startProgram(
    sandbox,
    [
      "--headless=new",
      // Containers run the tests as root, where Chromium's sandbox can't start.
      "--no-sandbox",
      "--disable-gpu",
      "--no-first-run",
      // Otherwise the browser would keep contacting its vendor.
      "--host-resolver-rules=MAP * ~NOTFOUND, EXCLUDE *.localhost, EXCLUDE 127.0.0.1",
      `--user-data-dir=${join(sandbox.tmpDir, "profile")}`,
      `--log-net-log=${log}`,
      "--remote-debugging-port=0",
      "--window-size=1280,900",
      "about:blank",
    ],
    { command: "chromium" },
  );
  await program.waitForOutput(/ws:\/\/\S+/);
  const address = /ws:\/\/\S+/.exec(program.stderr())?.[0] ?? "";
  const { chromium } = await import("playwright-core");
  const browser = await chromium.connectOverCDP(address);
  const [context] = browser.contexts();
  const page = context?.pages()[0];
  if (!page) throw new Error("The browser opened no page.");
  await page.goto(url);
  return {
    page,
    async hostsAsked() {
      const session = await browser.newBrowserCDPSession();
      // The browser only writes the end of its log when it closes normally.
      await session.send("Browser.close").catch(() => {});
      await program.ended;
      return hostsIn(readFileSync(log, "utf8"));
    },
  };
}

function hostsIn(log: string): string[] {
  const events: { params?: { host?: unknown; destination?: unknown; group_id?: unknown } }[] =
    JSON.parse(log).events;
  const addresses = events.flatMap(({ params = {} }) => [params.host, params.destination, params.group_id]);
  const names = addresses.flatMap((address) => String(address).match(/[\w.-]+\.localhost/) ?? []);
  return [...new Set(names)].sort();
}
