import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { isObject, parseJson } from "../../../common/json.js";
import { replaceFile } from "../../lib/atomic-write.js";

/** Writes fields into the `dna.json` of a design's folder, and keeps its other fields. */
export async function mergeDnaRecord(designDir: string, fields: Record<string, unknown>): Promise<void> {
  const path = join(designDir, "dna.json");
  const known = parseJson(await readFile(path, "utf8").catch(() => ""));
  const record = { ...(isObject(known) && known), ...fields };
  await replaceFile(path, `${JSON.stringify(record, null, 2)}\n`, { mode: 0o644, flush: false });
}
