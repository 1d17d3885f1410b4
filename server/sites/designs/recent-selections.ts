import { readdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { isObject } from "../../../common/json.js";
import { findDetector } from "../publish/detector.js";

const RECENT = "/api/dna-combinations/recent?limit=15";
const DATA_FILE = /\.(?:ya?ml|json)$/i;

/**
 * Returns what the team's recent designs were made of, such as their fonts. Leaves out names that the design skill
 * doesn't know, because they go into a prompt and a colleague could have published anything. Empty if something fails.
 */
export async function recentDnaCombinations(get: (path: string) => Promise<unknown>): Promise<string[]> {
  try {
    const detector = await findDetector("index.mjs");
    if (!detector) return [];
    const recent = selectionsIn(await get(RECENT));
    if (recent.length === 0) return [];
    const known = await namesInDataFiles(dirname(detector));
    return recent.filter((name) => known.has(name));
  } catch {
    return [];
  }
}

function selectionsIn(answer: unknown): string[] {
  const list = isObject(answer) ? (answer.combinations ?? answer.recent) : answer;
  const rows: unknown[] = Array.isArray(list) ? list : [];
  const selections = rows.flatMap((row) => (isObject(row) ? row.selections : row));
  return [...new Set(selections.filter((name) => typeof name === "string"))];
}

/** Returns the names that the design skill knows: all keys and values in its data files. */
async function namesInDataFiles(skill: string): Promise<Set<string>> {
  const files = await readdir(skill, { recursive: true, withFileTypes: true });
  const names = new Set<string>();
  for (const { name, parentPath } of files.filter((file) => file.isFile() && DATA_FILE.test(file.name))) {
    const text = await readFile(join(parentPath, name), "utf8");
    for (const [, quoted, plain] of text.matchAll(/"([^"\n]+)"|([^\s"':,[\]{}#-][^"':,[\]{}#\n]*)/g))
      names.add((quoted ?? plain ?? "").trim());
  }
  return names;
}
