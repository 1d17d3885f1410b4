import { join } from "node:path";
import type { GeoFinding, GeoResult } from "../../../common/designs/geo.js";
import { isObject, parseJson } from "../../../common/json.js";
import { findDetector, runDetectorScript } from "./detector.js";

const CHECKER = "index.mjs";
const LIMIT_MS = 20_000;

/**
 * Returns the path of the design skill's script that rates sites for AI answer engines. Null if the skill isn't
 * installed.
 */
export async function findGeoDetector(): Promise<string | null> {
  const folder = await findDetector(CHECKER);
  return folder && join(folder, CHECKER);
}

/**
 * Returns how well a site is prepared for AI answer engines, as the design skill's script rates it. Null if that fails.
 * Ignores the exit code, because the script also reports an error for a bad score.
 */
export async function runGeoCheck(
  detector: string,
  folder: string,
  timeoutMs = LIMIT_MS,
): Promise<GeoResult | null> {
  const { stdout } = await runDetectorScript([detector, "--geo", "--json", folder], { timeoutMs });
  const answer = parseJson(stdout);
  if (!isObject(answer)) return null;
  const { score, grade, checks, findings, exitCode } = answer;
  if (typeof score !== "number" || typeof grade !== "string") return null;
  return {
    score,
    grade,
    checks: Array.isArray(checks) ? checks : [],
    findings: Array.isArray(findings) ? findings.filter(isObject).map(findingOf) : [],
    ...(typeof exitCode === "number" && { exitCode }),
  };
}

function findingOf({ severity, id, name, fix }: Record<string, unknown>): GeoFinding {
  return { severity: String(severity), id: String(id), name: String(name), fix: String(fix) };
}
