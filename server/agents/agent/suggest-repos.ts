/*
 * Asks the agent which repositories of a project a task touches, and reduces its reply to names
 * that were offered. For each repository, `repoFacts` gathers a one-line description and some
 * folder names from disk, and `buildSuggestRun` puts them into the prompt together with the task.
 * The reply passes through `extractJson` to `sanitiseSuggestion`, which accepts a value of any
 * shape. Files and folders that can't be read count as empty, so they leave a repository with
 * fewer facts instead of stopping the run.
 */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isObject, parseJson } from "../../../common/json.js";
import { answerOf } from "./claude-answer.js";
import { extractJson, runHeadlessClaude } from "./headless-claude.js";

/** What the agent is told about a repository. */
export interface RepoFacts {
  /** The name of the repository's folder. */
  repo: string;
  /** What the repository is, in one line. Empty if unknown. */
  describes: string;
  /** The names of the first folders in the repository. */
  entries: string[];
}

export interface RepoSuggestion {
  repos: string[];
  reasoning: string;
}

const MAX_ENTRIES = 12;
/**
 * Limits only text from a README; names and descriptions from manifests are passed on uncut.
 */
const MAX_DESCRIPTION = 160;
const MAX_TASK = 4_000;
const LIMIT_MS = 90_000;

/** Asks the agent which of a project's repositories a task touches. */
export async function suggestRepos(
  parentFolder: string,
  names: readonly string[],
  task: string,
): Promise<RepoSuggestion> {
  if (!task.trim() || names.length === 0) return { repos: [], reasoning: "Nothing to go on yet." };
  const run = buildSuggestRun(task, await repoFacts(parentFolder, names));
  const answer = answerOf(await runHeadlessClaude(run.systemPrompt, run.userPrompt, run.timeoutMs));
  return sanitiseSuggestion(extractJson(answer), names);
}

/** Keeps only repositories that were offered, because the agent may name one that doesn't exist. */
export function sanitiseSuggestion(answer: unknown, names: readonly string[]): RepoSuggestion {
  // An answer that isn't an object leaves both values undefined, which the checks below turn into
  // an empty list and an empty reason.
  const { repos: chosen, reasoning: why } = isObject(answer) ? answer : {};
  const texts = Array.isArray(chosen) ? chosen.filter((name) => typeof name === "string") : [];
  // Trimming comes before the Set, so that "web " and "web" merge. The comparison with the offered
  // names is exact, including case, and the agent's order is kept.
  const repos = [...new Set(texts.map((name) => name.trim()))].filter((name) => names.includes(name));
  const reasoning = typeof why === "string" ? why.trim() : "";
  // An empty list with a reason is a valid answer: the prompt asks the agent to say what would
  // settle a vague task.
  if (repos.length > 0 || reasoning) return { repos, reasoning };
  return { repos, reasoning: "The task does not say enough to tell which repositories it touches." };
}

export function repoFacts(parentFolder: string, names: readonly string[]): Promise<RepoFacts[]> {
  // The repositories are read in parallel, but the results keep the order of `names`.
  return Promise.all(
    names.map(async (repo) => {
      const folder = join(parentFolder, repo);
      // The README is read only if no manifest gave a text.
      const describes = (await describedByManifest(folder)) || (await describedByReadme(folder));
      return { repo, describes, entries: await firstFolders(folder) };
    }),
  );
}

const DASH = " — ";
const JSON_MANIFESTS = ["package.json", "composer.json"];
const TOML_MANIFESTS = ["pyproject.toml", "Cargo.toml"];
const READMES = ["README.md", "readme.md", "README"];

async function describedByManifest(folder: string): Promise<string> {
  for (const name of JSON_MANIFESTS) {
    const text = describeJson(await readText(join(folder, name)));
    if (text) return text;
  }
  for (const name of TOML_MANIFESTS) {
    // Takes whichever of the two keys comes first in the file, in any section, and only with a
    // value in double quotes. `version = "1"` followed by `name = "engine"` gives "engine". The
    // indent is `[ \t]*` and not `\s*`, which would run across newlines and make files with many
    // blank lines slow.
    const line = /^[ \t]*(?:name|description)\s*=\s*"([^"]+)"/m.exec(await readText(join(folder, name)));
    if (line?.[1]) return line[1];
  }
  return "";
}

function describeJson(text: string): string {
  const manifest = parseJson(text);
  if (!isObject(manifest)) return "";
  const words = [manifest.name, manifest.description];
  // A missing or empty part also drops the dash: "api" and "Orders" give "api — Orders", "api"
  // alone gives "api".
  return words.filter((word) => typeof word === "string" && word !== "").join(DASH);
}

async function describedByReadme(folder: string): Promise<string> {
  for (const name of READMES) {
    const text = await readText(join(folder, name));
    // Heading signs are removed first, so a line that holds nothing else becomes empty and is
    // skipped by the search for the first text.
    const lines = text.split("\n").map((line) => line.replace(/^[#\s]+/, "").trim());
    const first = lines.find(Boolean);
    if (first) return first.slice(0, MAX_DESCRIPTION);
  }
  return "";
}

async function firstFolders(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  // Filtering comes before the cut, so hidden folders and node_modules don't use up any of the 12
  // places.
  return entries
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith(".") && entry.name !== "node_modules")
    .slice(0, MAX_ENTRIES)
    .map((entry) => entry.name);
}

async function readText(path: string): Promise<string> {
  return readFile(path, "utf8").catch(() => "");
}

const SYSTEM_PROMPT =
  "You map a development task onto the repositories that it touches. Choose the fewest repositories that can " +
  "carry the change. Never guess one without evidence in the task or in what is known of the repositories. " +
  "Choose none when the task does not tell.";

/**
 * The keys must match those that `sanitiseSuggestion` reads; under another key, the agent's choice
 * would be lost.
 */
const ANSWER_FORM =
  '{"repos": ["<exact names from the list>"], "reasoning": "<one sentence that names the deciding words of the task>"}';

export function buildSuggestRun(
  task: string,
  facts: readonly RepoFacts[],
): { systemPrompt: string; userPrompt: string; timeoutMs: number } {
  const userPrompt = [
    "Which of these repositories does this task touch?",
    "",
    "REPOSITORIES:",
    ...facts.flatMap(describeRepo),
    "",
    "THE TASK:",
    task.slice(0, MAX_TASK),
    "",
    "Rules:",
    "- Choose the fewest repositories that can carry the change: one screen is usually one repository, an API " +
      "change with the UI that calls it is two.",
    "- Never choose a repository without evidence: each one gets a worktree and a branch of its own.",
    "- When the task is too vague, give an empty list and say what would settle it.",
    "",
    "Return ONLY this JSON:",
    ANSWER_FORM,
  ].join("\n");
  return { systemPrompt: SYSTEM_PROMPT, userPrompt, timeoutMs: LIMIT_MS };
}

function describeRepo({ repo, describes, entries }: RepoFacts): string[] {
  // An empty description makes the whole inserted part empty, so the line is just the name,
  // without a dash.
  const line = `  ${repo}${describes && DASH + describes}`;
  return entries.length > 0 ? [line, `      contains: ${entries.join(", ")}`] : [line];
}
