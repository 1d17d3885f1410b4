import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { extensionOf } from "../../../common/designs/file-rules.js";
import { exists } from "../../store/trust/git-scan/git-folders.js";
import { pathFrom } from "./design-files.js";

const REFERENCE = /(?:^|[\s"'<])(?:src|href)\s*=\s*(?:"([^"#?]*)|'([^'#?]*))/gi;

/** The files of a design that its pages use and publishing leaves out: there, they will be missing. */
export async function missingReferences(root: string, files: readonly string[]): Promise<string[]> {
  const published = new Set(files);
  const missing = new Set<string>();
  for (const page of files.filter((file) => /^html?$/.test(extensionOf(file)))) {
    const html = await readFile(join(root, page), "utf8").catch(() => "");
    for (const [, double, single] of html.matchAll(REFERENCE)) {
      const path = pathFrom(page, double ?? single ?? "");
      const target = path?.endsWith("/") ? `${path}index.html` : path;
      if (!target || published.has(target) || missing.has(target)) continue;
      if (await exists(join(root, target))) missing.add(target);
    }
  }
  return [...missing].sort();
}
