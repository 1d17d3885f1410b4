/*
 * Gets a project's environment variables by running the `doppler` command line program and parsing
 * its JSON output. `fetchDopplerSecrets` looks up the project's link and passes it to
 * `fetchLinkedSecrets`, which runs the program and filters the result. `testDoppler` takes the
 * same path, but returns only a count and some names.
 */
import { isObject, parseJson } from "../../../../common/json.js";
import { errorMessage } from "../../../lib/log.js";
import { findAgentOnPath } from "../../../lib/process/find-program.js";
import { runProcess } from "../../../lib/process/run-process.js";
import type { DopplerRef } from "./records.js";
import { readProjectSecrets } from "./store.js";

export type DopplerFetchResult =
  { ok: true; env: Record<string, string>; count: number } | { ok: false; error: string };

/**
 * Contains names but no values, unlike `DopplerFetchResult`.
 */
export interface DopplerCheckResult {
  ok: boolean;
  count: number;
  sampleKeys: string[];
  error?: string;
}

/** The prefix of Doppler's own variables. One of them is its token, which no agent may see. */
export const DOPPLER_PREFIX = "DOPPLER_";
const FETCH_TIMEOUT_MS = 15_000;
const MAX_OUTPUT_BYTES = 10_000_000;
const MAX_ERROR_CHARACTERS = 500;
const SAMPLE_KEYS = 5;

/** Never throws: the result contains the error. */
export async function fetchDopplerSecrets(slug: string): Promise<DopplerFetchResult> {
  try {
    const { doppler } = await readProjectSecrets(slug);
    // The `await` is needed: without it, a rejection of the fetch would bypass this `catch`.
    return doppler ? await fetchLinkedSecrets(doppler) : failed("Doppler not configured for this project.");
  } catch (error) {
    return failed(errorMessage(error));
  }
}

/** Fetches the secrets of a linked Doppler project. */
export async function fetchLinkedSecrets({
  project,
  config,
  serviceToken,
}: DopplerRef): Promise<DopplerFetchResult> {
  const program = findAgentOnPath("doppler");
  if (!program) return failed("doppler CLI not installed. Install with: brew install dopplerhq/cli/doppler");
  const args = ["secrets", "--project", project, "--config", config, "--json", "--no-update-check"];
  // The token is passed in the environment, because other processes can often read a program's
  // arguments.
  const { code, stdout, stderr, timedOut } = await runProcess(program, args, {
    env: serviceToken ? { ...process.env, DOPPLER_TOKEN: serviceToken } : process.env,
    timeoutMs: FETCH_TIMEOUT_MS,
    maxBytes: MAX_OUTPUT_BYTES,
  });
  // The program's own message comes first, even after a timeout.
  if (code !== 0) {
    return failed(
      stderr.trim() || (timedOut ? "Doppler did not answer within 15 s." : "Doppler call failed"),
    );
  }
  const values = parseJson(stdout);
  if (!isObject(values)) return failed("Doppler returned non-JSON output.");
  // `count` covers only what is left after both filters.
  const entries = Object.entries(values)
    .filter(([name]) => !name.startsWith(DOPPLER_PREFIX))
    .map(([name, value]) => [name, textOf(value)] as const)
    .filter((entry): entry is readonly [string, string] => entry[1] !== null);
  return { ok: true, env: Object.fromEntries(entries), count: entries.length };
}

function failed(error: string): DopplerFetchResult {
  return { ok: false, error: error.slice(0, MAX_ERROR_CHARACTERS) };
}

/**
 * Prefers `computed` and falls back to `raw` if it's null or absent: `{ computed: null, raw: "b"
 * }` gives "b". An empty `computed` string is kept. Entries without a text give null and are left
 * out.
 */
function textOf(value: unknown): string | null {
  if (typeof value !== "object" || value === null) return null;
  const computed = "computed" in value ? value.computed : undefined;
  const text = computed ?? ("raw" in value ? value.raw : undefined);
  return typeof text === "string" ? text : null;
}

export async function testDoppler(slug: string): Promise<DopplerCheckResult> {
  const result = await fetchDopplerSecrets(slug);
  if (!result.ok) return { ok: false, count: 0, sampleKeys: [], error: result.error };
  // With eight secrets, `count` is 8 and `sampleKeys` has the first five names in sorted order.
  return { ok: true, count: result.count, sampleKeys: Object.keys(result.env).sort().slice(0, SAMPLE_KEYS) };
}
