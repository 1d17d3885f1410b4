import { partsOf } from "../../../common/parts-of.js";
import { DraftKind } from "../../kit/forms/drafts.js";

export const NO_DEAD_URLS = { urls: "", useArchive: false };

/** By the client whose pages they were. */
export const deadUrlDrafts = new DraftKind<typeof NO_DEAD_URLS>("dead-urls", { startsSomething: true });

/** What was typed before somebody has said whose they are. */
export function keepDeadUrlsFor(projectId: string): void {
  const [unnamed, own] = ["", projectId].map((client) => deadUrlDrafts.entryOf(client));
  if (!unnamed?.isUnsaved || own?.isUnsaved) return;
  own?.change(unnamed.edits.typed);
  unnamed.discard();
}

/** The addresses of a list, a line each. */
export function urlLines(text: string): string[] {
  return partsOf(text, "\n");
}

/** Search Console names each page with its host, and only the path tells what it is. */
function pathOf(url: string): string {
  return url.replace(/^[a-z]+:\/\/[^/]*/i, "");
}

/** Addresses such as "/p/1234" hold nothing that a page could be found by. */
export function countNumericOnly(urls: readonly string[]): number {
  return urls.filter((url) => /^\/*[^/]+\/\d{1,7}\/?$/.test(pathOf(url))).length;
}

export function appendLines(text: string, added: readonly string[]): string {
  const kept = text.trimEnd();
  return kept ? `${kept}\n${added.join("\n")}` : added.join("\n");
}
