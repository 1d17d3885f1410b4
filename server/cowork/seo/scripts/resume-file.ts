import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isObject, parseJson } from "../../../../common/json.js";
import { getDataDir } from "../../../store/paths.js";
import type { SeoScript } from "./run-script.js";

const HASH_LENGTH = 16;

/**
 * Returns the file in which a check of destinations stores its progress. The next check of the same map continues from
 * there. Undefined for other scripts.
 */
export function validateResumePath(name: SeoScript, csv: string, dataDir = getDataDir()): string | undefined {
  if (name !== "validate_destinations") return undefined;
  const hash = createHash("sha256").update(csv).digest("hex").slice(0, HASH_LENGTH);
  return join(dataDir, "seo-audits", `destinations-${hash}.resume.jsonl`);
}

export async function countResumed(path: string | undefined): Promise<number> {
  const text = path ? await readFile(path, "utf8").catch(() => "") : "";
  const urls = text.split("\n").flatMap((line) => {
    const entry = parseJson(line);
    return isObject(entry) && typeof entry.u === "string" ? [entry.u] : [];
  });
  return new Set(urls).size;
}
