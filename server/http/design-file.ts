/*
 * Turns a preview path into a file in the design folder of the card it names, or into a status and
 * a text for the refusal. The path is split first and only the part after the card id is decoded,
 * so an encoded slash can't shift the id.
 */
import { join } from "node:path";
import { cardDesignOutputPath } from "../agents/designs/design-output.js";
import { isInside } from "../lib/paths-inside.js";
import { findFileIn } from "./send-file.js";

export const PREVIEW_BASE = "/dna-preview/";

type Refusal = { status: number; text: string };

/** Returns the file of a card's design for a path below `/dna-preview/`, or the reason why it can't be shown. */
export async function findDesignFile(path: string): Promise<{ file: string } | Refusal> {
  const [cardId = "", ...rest] = path.slice(PREVIEW_BASE.length).split("/");
  let name: string;
  try {
    // Throws for malformed escapes such as "%zz".
    name = decodeURIComponent(rest.join("/"));
  } catch {
    return { status: 400, text: "Bad path" };
  }
  if (name === "" || name.endsWith("/")) name += "index.html";
  if (!/^[0-9a-f]+$/.test(cardId)) return { status: 400, text: "Bad card id" };
  const folder = await cardDesignOutputPath(cardId);
  if (!folder) return { status: 404, text: "Not found" };
  const named = join(folder, name);
  // Checked after decoding and joining, because "%2e%2e/" only becomes "../" then.
  const found = isInside(named, folder) ? await findFileIn(folder, named) : "outside";
  if (found === "outside") return { status: 403, text: "Forbidden" };
  return found === "missing" ? { status: 404, text: "Not found" } : found;
}
