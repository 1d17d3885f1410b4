import { type AdsEvidence, readEvidence } from "../../../common/ads/evidence.js";
import { isObject, type JsonObject, parseJson } from "../../../common/json.js";
import { BROWSER_DEVTOOLS_PACKAGE } from "../../agents/agent/browser-devtools.js";
import { claudeAnswer } from "../../agents/agent/claude-answer.js";
import { extractJson, type HeadlessResult, runHeadlessClaude } from "../../agents/agent/headless-claude.js";
import { npxCommand } from "../../agents/agent/mcp-entries.js";
import { logWarning } from "../../lib/log.js";
import { writeJsonFile } from "../../store/json-file.js";
import { type BrowserUse, withBrowserLock } from "./browser-lock.js";
import { chromeForAds, ensureBrowserTools } from "./browser-needs.js";
import {
  adsProfileDir,
  closeHolder,
  endLeftOverAgents,
  getBrowserConfigPath,
  holderOfProfile,
} from "./browser-profile.js";
import { closeSignInWindow } from "./sign-in-window.js";

const TOOLS = [
  ...["navigate_page", "new_page", "list_pages", "select_page", "evaluate_script"],
  ...["take_snapshot", "click", "fill", "wait_for"],
];

/**
 * The tools with which an agent controls its browser. Each has two names, because agents may know the browser's MCP
 * server as a plug-in or by itself.
 */
export const ADS_BROWSER_TOOLS: readonly string[] = TOOLS.flatMap((tool) => [
  `mcp__plugin_chrome-devtools-mcp_chrome-devtools__${tool}`,
  `mcp__chrome-devtools__${tool}`,
]);

export interface AdsRun {
  system: string;
  user: string;
  timeoutMs: number;
}

export interface AdsAnswer {
  /** Whether the agent was started. If not, it can't have changed anything. */
  hasStarted: boolean;
  /** Null if the agent's answer contains no JSON. */
  answer: JsonObject | null;
  evidence: AdsEvidence | null;
  /** The agent's answer as plain text. */
  words: string;
  /** Why there is no answer, if the agent failed. */
  failure?: string;
}

/** Lets an agent read something in the browser. Throws an error for the user if the agent fails without an answer. */
export async function askInBrowser(use: BrowserUse, run: AdsRun): Promise<AdsAnswer> {
  const given = await workInBrowser(use, run);
  if (given.failure !== undefined) throw new Error(given.failure);
  return given;
}

/**
 * Lets an agent work in the browser in which the user is signed in to Google. The agent gets no other tools, because it
 * reads pages that strangers wrote. Throws an error for the user if the browser can't be used.
 */
export function workInBrowser(use: BrowserUse, { system, user, timeoutMs }: AdsRun): Promise<AdsAnswer> {
  return withBrowserLock(use, async (signal) => {
    const chrome = chromeForAds();
    await ensureBrowserTools();
    const config = await browserServer(chrome);
    await freeProfile();
    const options = { tools: ADS_BROWSER_TOOLS, extraArgs: ["--mcp-config", config], signal };
    const run = await runHeadlessClaude(system, user, timeoutMs, options);
    const { reason } = claudeAnswer(run);
    if (reason !== undefined) logWarning("ads", `${use.what} ended early: ${reason}`);
    const answer = extractJson(run.stdout);
    return {
      hasStarted: !isStartFailure(run),
      answer,
      evidence: readEvidence(answer?.evidence),
      words: wordsOf(run.stdout),
      ...(!answer && reason !== undefined && { failure: `Claude could not answer: ${reason}` }),
    };
  });
}

/**
 * Writes the configuration with the MCP server through which the agent controls its browser, and returns its path. The
 * agent doesn't use the user's own server, because another agent may be using that.
 */
async function browserServer(chrome: string): Promise<string> {
  const path = getBrowserConfigPath();
  const server = npxCommand([
    BROWSER_DEVTOOLS_PACKAGE,
    `--userDataDir=${adsProfileDir()}`,
    `--executablePath=${chrome}`,
    "--no-file-navigations",
  ]);
  // Set `alwaysLoad`, because agents otherwise load a server's tools through a search tool, which this agent doesn't
  // have.
  await writeJsonFile(path, { mcpServers: { "chrome-devtools": { ...server, alwaysLoad: true } } });
  return path;
}

async function freeProfile(): Promise<void> {
  await endLeftOverAgents();
  const holder = await holderOfProfile();
  if (holder) await closeHolder(holder);
  await closeSignInWindow();
}

function isStartFailure({ exitCode, stderr }: HeadlessResult): boolean {
  return exitCode === null && /(?:^|\n)\[spawn-error\] /.test(stderr);
}

function wordsOf(stdout: string): string {
  const envelope = parseJson(stdout);
  const said = isObject(envelope) ? envelope.result : stdout;
  return (typeof said === "string" ? said : "").trim();
}
