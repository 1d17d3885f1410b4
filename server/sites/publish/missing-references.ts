import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { extensionOf } from "../../../common/designs/file-rules.js";
import { decodeReferences } from "../../../common/html/references.js";
import { eachAttribute, scanHtml } from "../../../common/html/scan-html.js";
import { threadSlices } from "../../agents/git/thread-time.js";
import { entryExists } from "../../lib/file-there.js";
import { pathFrom } from "./design-files.js";

interface Publication {
  /** Whether the folder is published at the top of a host. Addresses that start with "/" then lead into it. */
  hasOwnHost?: boolean;
}

/** Returns the files that a design's pages use but that aren't published. Links to them will be broken. */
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

/**
 * Returns the scripts and style sheets that pages load by an address from the top of the host, such as "/app.js". A
 * preview isn't at the top, so it lacks them.
 */
export async function filesFromTop(root: string, files: readonly string[]): Promise<string[]> {
  const loaded = new Set(files.filter((file) => /^(?:css|m?js)$/.test(extensionOf(file))));
  const found = new Set<string>();
  const slice = threadSlices();
  for (const page of files.filter((file) => /^html?$/.test(extensionOf(file)))) {
    for (const address of referencesOf(await readFile(join(root, page), "utf8").catch(() => ""))) {
      if (slice.isOver()) await slice.next();
      const path = /^\/(?!\/)/.test(address) ? pathFrom("index.html", address.slice(1)) : null;
      if (path && loaded.has(path)) found.add(`/${path}`);
    }
  }
  return [...found].sort();
}

/** Returns the addresses in all `src` and `href` attributes, even in HTML that a script writes into the page. */
function* referencesOf(html: string): Generator<string> {
  for (const piece of scanHtml(html, [])) {
    if (piece.kind !== "tag") continue;
    for (const { name, value } of eachAttribute(piece.attributes))
      if (name === "src" || name === "href") yield decodeReferences(value).trim();
  }
}
