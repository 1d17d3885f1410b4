import { partsOf } from "../../../common/parts-of.js";
import { DraftKind } from "../../kit/forms/drafts.js";

export const NO_DEAD_URLS = { urls: "", useArchive: false };

/**
 * The addresses that the user has typed, by the id of the selected project. The id is empty until the user has chosen
 * one.
 */
export const deadUrlDrafts = new DraftKind<typeof NO_DEAD_URLS>("dead-urls", { startsSomething: true });

/** Moves addresses that were typed before the user chose a project to that project, unless it already has some. */
export function moveDeadUrlsTo(projectId: string): void {
  const [unnamed, own] = ["", projectId].map((client) => deadUrlDrafts.entryOf(client));
  if (!unnamed?.isUnsaved || own?.isUnsaved) return;
  own?.change(unnamed.edits.typed);
  unnamed.discard();
}

/** Returns the addresses of a text with one per line. */
export function urlLines(text: string): string[] {
  return partsOf(text, "\n");
}

/**
 * Removes the host from an address, because only the path says what the page is about. Search Console lists pages with
 * their host.
 */
function pathOf(url: string): string {
  return url.replace(/^[a-z]+:\/\/[^/]*/i, "");
}

/** Counts addresses such as "/p/1234", which contain no words by which a new page could be found. */
export function countNumericOnly(urls: readonly string[]): number {
  return urls.filter((url) => /^\/*[^/]+\/\d{1,7}\/?$/.test(pathOf(url))).length;
}

export function appendLines(text: string, added: readonly string[]): string {
  const kept = text.trimEnd();
  return kept ? `${kept}\n${added.join("\n")}` : added.join("\n");
}
