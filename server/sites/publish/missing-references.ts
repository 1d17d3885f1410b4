import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { extensionOf } from "../../../common/designs/file-rules.js";
import { decodeReferences } from "../../../common/html/references.js";
import { eachAttribute, scanHtml } from "../../../common/html/scan-html.js";
import { threadSlices } from "../../agents/git/thread-time.js";
import { entryExists } from "../../lib/file-there.js";
import { pathFrom } from "./design-files.js";

interface Publication {
  /** Whether the folder is the top of a host, to which addresses with a "/" in front lead. */
  hasOwnHost?: boolean;
}

/** The files of a design that its pages use and publishing leaves out: there, they will be missing. */
export async function missingReferences(
  root: string,
  files: readonly string[],
  { hasOwnHost = false }: Publication = {},
): Promise<string[]> {
  const looked = new Set(files);
  const missing: string[] = [];
  const slice = threadSlices();
  for (const page of files.filter((file) => /^html?$/.test(extensionOf(file)))) {
    const html = await readFile(join(root, page), "utf8").catch(() => "");
    for (const address of referencesOf(html)) {
      if (slice.isOver()) await slice.next();
      const isFromTop = hasOwnHost && /^\/(?!\/)/.test(address);
      const path = isFromTop ? pathFrom("index.html", address.slice(1)) : pathFrom(page, address);
      const target = path?.endsWith("/") ? `${path}index.html` : path;
      if (!target || looked.has(target)) continue;
      looked.add(target);
      if (await entryExists(join(root, target))) missing.push(target);
    }
  }
  return missing.sort();
}

/** Also those that a script writes into the page. */
function* referencesOf(html: string): Generator<string> {
  for (const piece of scanHtml(html, [])) {
    if (piece.kind !== "tag") continue;
    for (const { name, value } of eachAttribute(piece.attributes))
      if (name === "src" || name === "href") yield decodeReferences(value).trim();
  }
}
