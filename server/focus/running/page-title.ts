import { oneLine } from "../../../common/one-line.js";

export interface Page {
  title: string | null;
}

const LIMIT_MS = 1_000;
const MAX_CHARACTERS = 65_536;

/** Returns the page at an address, with its title if it has one. Null if no web server answers there. */
export async function probePageTitle(url: string): Promise<Page | null> {
  try {
    const response = await fetch(url, { redirect: "manual", signal: AbortSignal.timeout(LIMIT_MS) });
    if (!response.headers.get("content-type")?.toLowerCase().includes("html")) {
      await response.body?.cancel();
      return { title: null };
    }
    const [, title = ""] = /<title(?:\s[^<>]*)?>([^<]*)<\/title>/i.exec(await readBeginning(response)) ?? [];
    return { title: oneLine(title) || null };
  } catch {
    return null;
  }
}

async function readBeginning({ body }: Response): Promise<string> {
  if (!body) return "";
  let text = "";
  // Only read the beginning of the page. Leaving the loop also cancels the response.
  for await (const part of body.pipeThrough(new TextDecoderStream())) {
    text += part;
    if (text.length >= MAX_CHARACTERS) break;
  }
  return text.slice(0, MAX_CHARACTERS);
}
