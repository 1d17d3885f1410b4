import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import { withAgentFolder } from "../../agents/agent/agent-binary.js";
import { BROWSER_DEVTOOLS_PACKAGE } from "../../agents/agent/browser-devtools.js";
import { npxCommand } from "../../agents/agent/mcp-entries.js";
import { findChrome } from "../../lib/process/find-chrome.js";
import { runProcess } from "../../lib/process/run-process.js";

const DOWNLOAD_LIMIT_MS = 60_000;
/** The exit code of a shell that can't find the program. */
const NOT_FOUND = 127;

/** Returns the path of Google Chrome. Throws an error for the user if it isn't installed. */
export function chromeForAds(): string {
  const chrome = findChrome();
  if (!chrome || (isAbsolute(chrome) && !existsSync(chrome))) {
    throw new Error("Google Ads needs Google Chrome on this computer.");
  }
  return chrome;
}

let hasTools = false;

/**
 * Checks that npx can start the server through which agents control a browser, and downloads that server if necessary.
 * Without the server, the agent would think that nobody is signed in.
 */
export async function ensureBrowserTools(): Promise<void> {
  if (hasTools) return;
  const { command, args } = npxCommand([BROWSER_DEVTOOLS_PACKAGE, "--version"]);
  // Search the agent program's folder too, because the agent will also find npx there.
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
