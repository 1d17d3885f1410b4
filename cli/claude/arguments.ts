/*
 * Turns the `key=value` words of the command line into a request, or throws a `ClaudeCommandError`
 * that tells the user what to type instead.
 */
import { ClaudeCommandError } from "./command-error.js";

/** The arguments of `plenara claude`. */
export interface ClaudeRequest {
  /** The card's title. */
  name: string;
  project?: string;
  prompt?: string;
  repos?: string[];
}

const KEYS = ["project", "name", "prompt", "repos"] as const;
type Key = (typeof KEYS)[number];

const EXAMPLE = 'Example: plenara claude name="Fix checkout tax"';

export function parseClaudeArgs(args: readonly string[]): ClaudeRequest {
  // Each word is parsed before the name is looked for, so an unknown key is reported before a
  // missing name. The map keeps the last value of a repeated key.
  const values = new Map(args.map(parseArgument));
  const name = values.get("name");
  if (!name) throw new ClaudeCommandError(`name= is required. ${EXAMPLE}`);
  const project = values.get("project");
  const prompt = values.get("prompt");
  const repos = values.get("repos");
  // An empty `project=` or `prompt=` counts as not given, but an empty `repos=` still reaches
  // `parseRepos`, which refuses it.
  return {
    name,
    ...(project && { project }),
    ...(prompt && { prompt }),
    ...(repos !== undefined && { repos: parseRepos(repos) }),
  };
}

function parseArgument(word: string): [Key, string] {
  const end = word.indexOf("=");
  if (end === -1) throw new ClaudeCommandError(`Expected key=value, got "${word}". ${EXAMPLE}`);
  const key = KEYS.find((known) => known === word.slice(0, end));
  if (!key) {
    throw new ClaudeCommandError(
      `Unknown argument "${word.slice(0, end)}". Use project=, name=, prompt= or repos=.`,
    );
  }
  return [key, word.slice(end + 1).trim()];
}

function parseRepos(list: string): string[] {
  const names = list.split(",").map((name) => name.trim());
  // " app,,api , app" becomes "app", "api": blanks go, and the first of two equal names keeps its
  // place.
  const repos = [...new Set(names.filter(Boolean))];
  if (repos.length > 0) return repos;
  throw new ClaudeCommandError("repos= needs at least one repository name. Example: repos=api,app");
}
