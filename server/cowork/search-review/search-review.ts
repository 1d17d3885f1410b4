import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { domainToUnicode } from "node:url";
import { chipPrintArgs } from "../../agents/agent/chip-run.js";
import { answerOf, claudeAnswer } from "../../agents/agent/claude-answer.js";
import { extractJson, type HeadlessOptions, runHeadlessClaude } from "../../agents/agent/headless-claude.js";
import { replaceFile } from "../../lib/atomic-write.js";
import { buildWordDocument } from "../../lib/documents/word-document.js";
import { errorMessage, logWarning } from "../../lib/log.js";
import { currentBrand } from "../../store/brand/current-brand.js";
import { ensureDir } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";
import { removeChipRunFiles } from "../chip-files.js";
import { chipRunDir } from "../chips/run/run-folder.js";
import { copyExports } from "./exports-copy.js";
import { PERFORMANCE_FILE, type ReviewSource, reviewPrompt, reviewSystemPrompt } from "./review-prompt.js";

/** A spreadsheet of the Performance report, after the form has read it. */
export interface PerformanceExport {
  file: string;
  text: string;
  tables: string;
}

export interface GscReviewInput {
  url: string;
  exportsDir?: string | undefined;
  focus?: string | undefined;
  performance?: PerformanceExport | undefined;
  /** The brand terms that were used to read the export. Kept so that the user can try again. */
  brandTerms?: string | undefined;
}

export interface GscReview {
  status: "ready";
  source: ReviewSource;
  /** The path of the report as a Word file. Empty if none could be written. */
  localPath: string;
  title: string;
  body: string;
}

export const GSC_TOOLS = [
  "mcp__google_search_console__search_analytics",
  "mcp__google_search_console__list_sites",
  "mcp__google_search_console__index_inspect",
];
const WEB_TOOLS = ["WebFetch", "WebSearch"];
const FILE_TOOLS = ["Read", "Glob", "Grep"];

const PROBE_LIMIT_MS = 45_000;
const REVIEW_LIMIT_MS = 600_000;

const PROBE_PROMPT = [
  "Try to call a Google Search Console MCP tool once, listing the available sites.",
  'If such a tool exists and the call succeeds, return ONLY {"available": true}.',
  'If no such tool is available or the call errors, return ONLY {"available": false}.',
  "Return that JSON now.",
].join("\n");

/** Checks whether the user's Claude account has tools for Search Console. */
export async function probeSearchConsoleMcp(run = runHeadlessClaude): Promise<boolean> {
  const system = "You check whether a tool is available and report back. Do nothing else.";
  const options = { tools: GSC_TOOLS, usersServers: true };
  const answer = await run(system, PROBE_PROMPT, PROBE_LIMIT_MS, options);
  return claudeAnswer(answer).reason === undefined && extractJson(answer.stdout)?.available === true;
}

/**
 * Lets an agent review a site's search results. Null if it wrote no report, or if the folder contains no exports.
 * Throws if the agent can't answer.
 */
export async function runSearchConsoleReview(
  { url, exportsDir = "", focus, performance }: GscReviewInput,
  run = runHeadlessClaude,
): Promise<GscReview | null> {
  const runId = `review-${randomUUID()}`;
  const runDir = chipRunDir(runId);
  const exports = join(runDir, "exports");
  try {
    const hasTools = await probeSearchConsoleMcp(run);
    const hasFiles = exportsDir.trim() !== "" || performance !== undefined;
    const source: ReviewSource = hasTools ? "mcp" : hasFiles ? "files" : "none";
    if (source === "files") {
      if (exportsDir.trim() && (await copyExports(exportsDir, exports)) === 0) return null;
      if (performance) await saveExport(performance, exports);
    }
    const prompt = reviewPrompt({
      siteUrl: url,
      focus,
      source,
      exportsDir: exports,
      performanceFile: performance?.file,
    });
    const options = await confinement(source, runId, runDir);
    const answer = await run(reviewSystemPrompt(currentBrand()), prompt, REVIEW_LIMIT_MS, options);
    const body = extractJson(answerOf(answer))?.body;
    if (typeof body !== "string" || body.trim() === "") return null;
    const slug = reviewSlug(url);
    const title = `Search Console Review for ${shownHost(url)}`;
    return { status: "ready", source, localPath: await saveCopy(slug, title, body), title, body };
  } finally {
    await removeChipRunFiles({ id: runId, addDirs: [runDir] }, []);
  }
}

async function saveExport({ text, tables }: PerformanceExport, folder: string): Promise<void> {
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, PERFORMANCE_FILE), `${text}\n\n${tables}`);
}

/** Returns the options that restrict the agent, because it reads pages by strangers. */
async function confinement(source: ReviewSource, runId: string, runDir: string): Promise<HeadlessOptions> {
  if (source === "mcp") {
    // Only restrict the tools, because the account's tools don't work with the restrictions for chips.
    return { tools: [...GSC_TOOLS, ...WEB_TOOLS], usersServers: true };
  }
  const tools = source === "files" ? [...FILE_TOOLS, ...WEB_TOOLS] : WEB_TOOLS;
  const cwd = join(runDir, "work");
  await mkdir(cwd, { recursive: true });
  return { cwd, extraArgs: await chipPrintArgs(runId, tools, runDir), chipRun: true };
}

/** Returns the site's host as its owner writes it, umlauts included. */
function shownHost(url: string): string {
  const address = /^[a-z]+:\/\//i.test(url.trim()) ? url.trim() : `https://${url.trim()}`;
  return URL.canParse(address)
    ? domainToUnicode(new URL(address).hostname).replace(/^www\./, "")
    : "the site";
}

const SLUG_PREFIX = "gsc-review-";

export function reviewSlug(url: string): string {
  const [host = ""] = url
    .trim()
    .toLowerCase()
    .replace(/^[a-z]+:\/\//, "")
    .replace(/^www\./, "")
    .split("/", 1);
  const name = host.replace(/[^a-z0-9.-]/g, "");
  return `${SLUG_PREFIX}${name || "site"}`;
}

async function saveCopy(slug: string, title: string, body: string): Promise<string> {
  try {
    const folder = join(getDataDir(), "gsc-reviews");
    await ensureDir(folder);
    const path = join(folder, `${slug}.docx`);
    const author = currentBrand().companyName;
    await replaceFile(path, await buildWordDocument({ title, body, author }));
    return path;
  } catch (error) {
    logWarning("gsc-review", `local save failed: ${errorMessage(error)}`);
    return "";
  }
}
