/*
 * Asks the source that belongs to the install method for the newest version: Homebrew, npm or the
 * GitHub releases. Each lookup has the same time limit and returns null when its answer can't be
 * used. An unknown method asks nobody.
 */
import { isObject, parseJson } from "../../../../common/json.js";
import { exactVersion, findVersion } from "../../../agents/agent/versions.js";
import { ENDPOINTS } from "../../../lib/endpoints.js";
import { runProcess } from "../../../lib/process/run-process.js";
import type { InstallMethod } from "./install-method.js";

const LOOKUP_LIMIT_MS = 30_000;

/** Returns the newest version that this install method offers. Null if it isn't known. */
export async function latestVersion(method: InstallMethod, installed: string | null): Promise<string | null> {
  // Homebrew only lists outdated packages. If the agent isn't among them, assume that the installed version is the
  // latest.
  if (method === "brew") return (await latestViaBrew()) ?? installed;
  if (method === "npm") return getLatestViaNpm();
  return method === "installer" ? latestRelease() : null;
}

async function latestViaBrew(): Promise<string | null> {
  const { code, stdout } = await runProcess("brew", ["outdated", "--json=v2"], {
    timeoutMs: LOOKUP_LIMIT_MS,
  });
  if (code !== 0) return null;
  // Object() turns null into an empty object, so output that isn't the expected JSON gives no
  // entries instead of an exception.
  const { formulae, casks } = Object(parseJson(stdout));
  // Looks in both lists, because the agent can be installed as a formula or as a cask.
  const outdated: unknown[] = [formulae, casks].flatMap((list) => (Array.isArray(list) ? list : []));
  const entry = outdated.find((item) => isObject(item) && item.name === "claude-code");
  return isObject(entry) && typeof entry.current_version === "string" ? entry.current_version : null;
}

export async function getLatestViaNpm(platform: NodeJS.Platform = process.platform): Promise<string | null> {
  const args = ["view", "@anthropic-ai/claude-code", "version"];
  const { code, stdout } = await runProcess(npmProgram(platform), args, {
    timeoutMs: LOOKUP_LIMIT_MS,
    platform,
  });
  return code === 0 ? exactVersion(stdout) : null;
}

/**
 * On Windows npm is started through a batch file, so the name needs its extension.
 */
export function npmProgram(platform: NodeJS.Platform): string {
  return platform === "win32" ? "npm.cmd" : "npm";
}

async function latestRelease(): Promise<string | null> {
  // An empty variable also falls back to the default address, because of || instead of ??.
  const api = process.env.PLENARA_GITHUB_API_URL || ENDPOINTS.githubApi;
  try {
    // A network error, the time limit and a body that isn't JSON all throw, and end as null in the
    // catch below.
    const response = await fetch(`${api}/repos/anthropics/claude-code/releases/latest`, {
      headers: { "User-Agent": "plenara" },
      signal: AbortSignal.timeout(LOOKUP_LIMIT_MS),
    });
    if (!response.ok) return null;
    const { tag_name: tag } = Object(await response.json());
    // Takes the version out of the tag: "v2.2.0" gives "2.2.0".
    return typeof tag === "string" ? findVersion(tag) : null;
  } catch {
    return null;
  }
}
