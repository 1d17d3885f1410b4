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

interface BrokenReferences {
  /** Files that pages use but that aren't published. Links to them will be broken. */
  missing: string[];
  /**
   * Scripts and style sheets that pages load by an address from the top of the host, such as "/app.js". A preview isn't
   * at the top, so it lacks them.
   */
  fromTop: string[];
}

/** Finds what a design's pages won't be able to load. `files` are the files that are published. */
export async function findBrokenReferences(
  root: string,
  files: readonly string[],
  { hasOwnHost = false }: Publication = {},
): Promise<BrokenReferences> {
  const looked = new Set(files);
  const loaded = new Set(files.filter((file) => /^(?:css|m?js)$/.test(extensionOf(file))));
  const missing: string[] = [];
  const fromTop = new Set<string>();
  const slice = threadSlices();
  for (const page of files.filter((file) => /^html?$/.test(extensionOf(file)))) {
    const html = await readFile(join(root, page), "utf8").catch(() => "");
    for (const address of referencesOf(html)) {
      if (slice.isOver()) await slice.next();
      const top = /^\/(?!\/)/.test(address) ? pathFrom("index.html", address.slice(1)) : null;
      if (top && !hasOwnHost && loaded.has(top)) fromTop.add(`/${top}`);
      const path = top && hasOwnHost ? top : pathFrom(page, address);
      const target = path?.endsWith("/") ? `${path}index.html` : path;
      if (!target || looked.has(target)) continue;
      looked.add(target);
      if (await entryExists(join(root, target))) missing.push(target);
    }
  }
  return { missing: missing.sort(), fromTop: [...fromTop].sort() };
}

/** Returns the addresses in all `src` and `href` attributes, even in HTML that a script writes into the page. */
function* referencesOf(html: string): Generator<string> {
  for (const piece of scanHtml(html, [])) {
    if (piece.kind !== "tag") continue;
    for (const { name, value } of eachAttribute(piece.attributes))
      if (name === "src" || name === "href") yield decodeReferences(value).trim();
  }
}
