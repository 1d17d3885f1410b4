import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import { withAgentFolder } from "../../agents/agent/agent-binary.js";
import { BROWSER_DEVTOOLS_PACKAGE } from "../../agents/agent/browser-devtools.js";
import { npxCommand } from "../../agents/agent/mcp-entries.js";
import { findChrome } from "../../lib/process/find-chrome.js";
import { runProcess } from "../../lib/process/run-process.js";

const DOWNLOAD_LIMIT_MS = 60_000;
/** How a shell ends that does not find the program. */
const NOT_FOUND = 127;

/** The browser in which the user is signed in. Fails with a sentence for the user where there is none. */
export function chromeForAds(): string {
  const chrome = findChrome();
  if (!chrome || (isAbsolute(chrome) && !existsSync(chrome))) {
    throw new Error("Google Ads needs Google Chrome on this computer.");
  }
  return chrome;
}

let hasTools = false;

/**
 * Also downloads the server through which agents drive a browser. One that is missing would look to the agent as if
 * nobody were signed in.
 */
export async function ensureBrowserTools(): Promise<void> {
  if (hasTools) return;
  const { command, args } = npxCommand([BROWSER_DEVTOOLS_PACKAGE, "--version"]);
  // The agent will look for it where it was itself found.
  const options = { env: withAgentFolder(process.env), timeoutMs: DOWNLOAD_LIMIT_MS };
  const { code, stderr, timedOut } = await runProcess(command, args, options);
  hasTools = code === 0;
  if (hasTools) return;
  if (code === NOT_FOUND) {
    throw new Error("Google Ads needs npx on this computer. It comes with Node.js.");
  }
  const reason = timedOut ? "the download took over a minute" : lastLine(stderr) || `npx ended with ${code}`;
  throw new Error(`Google Ads needs ${BROWSER_DEVTOOLS_PACKAGE}, which npx could not start: ${reason}.`);
}

const lastLine = (text: string) => text.trim().split("\n").at(-1)?.replace(/\.$/, "") ?? "";
