import { isObject } from "../../../common/json.js";
import type { ScopeDocument } from "../../../common/records/scope.js";
import type { BlockedItem } from "../../../common/scope/review.js";
import { errorSentence } from "../../kit/error-sentence.js";

const NOT_SAVED = "The scope could not be saved. Try again.";
export const REPLACE_QUESTION =
  "This removes all items of the saved scope, with their corrections, and puts those of this document in their place. The old items can't be restored here. Links and open flags carry over where an item with the same title exists.";

/** Why a scope wasn't saved, and what the user can do about it. */
export type ScopeSaveFailure =
  /** The page was loaded again after the document was read, so it no longer has the file to store. */
  | { kind: "file-gone"; fileName: string }
  /** A new document would replace the saved scope. */
  | { kind: "replace" }
  /** Another version was saved in the meantime. */
  | { kind: "reload"; message: string }
  | { kind: "blocked"; message: string; items: { itemId: string; links: BlockedItem["links"] }[] }
  | { kind: "other"; message: string };

/** Returns the type of the cause that the server gave. Null if it gave none. */
export function scopeErrorCauseType(error: unknown): string | null {
  const type = causeOf(error)?.type;
  return typeof type === "string" ? type : null;
}

export function classifyScopeSaveError(error: unknown): Exclude<ScopeSaveFailure, { kind: "file-gone" }> {
  const message = errorSentence(error, NOT_SAVED);
  switch (scopeErrorCauseType(error)) {
    case "REPLACE_NEEDS_CONFIRM":
      return { kind: "replace" };
    case "STALE_VERSION":
    case "SCOPE_REPLACED":
      return { kind: "reload", message };
    case "ITEM_HAS_LINKS":
      return { kind: "blocked", message, items: blockedItemLinks(error) };
    default:
      return { kind: "other", message };
  }
}

/** Returns the failure as a single sentence, and whether to load the scope again. */
export function scopeSaveErrorNotice(
  error: unknown,
  doc: ScopeDocument,
): { message: string; refetch: boolean } {
  const failure = classifyScopeSaveError(error);
  if (failure.kind === "replace") return { message: REPLACE_QUESTION, refetch: false };
  const titles = failure.kind === "blocked" ? blockedTitles(failure.items, doc) : "";
  return { message: failure.message + titles, refetch: failure.kind === "reload" };
}

function blockedTitles(items: readonly { itemId: string }[], doc: ScopeDocument): string {
  const titles = doc.items
    .filter(({ id }) => items.some(({ itemId }) => itemId === id))
    .map(({ title }) => title);
  return titles.length > 0 ? ` ${titles.join(", ")}` : "";
}

export function blockedItemLinks(error: unknown): { itemId: string; links: BlockedItem["links"] }[] {
  const blocked = causeOf(error)?.blocked;
  if (!Array.isArray(blocked)) return [];
  return blocked.flatMap((entry: unknown) => {
    if (!isObject(entry) || typeof entry.itemId !== "string") return [];
    const links = Array.isArray(entry.links) ? entry.links.flatMap(linkOf) : [];
    return [{ itemId: entry.itemId, links }];
  });
}

function linkOf(link: unknown): BlockedItem["links"] {
  const { kind, ref, title } = isObject(link) ? link : {};
  return typeof kind === "string" && typeof ref === "string" && typeof title === "string"
    ? [{ kind, ref, title }]
    : [];
}

function causeOf(error: unknown): Record<string, unknown> | null {
  const data = error instanceof Error && "data" in error ? error.data : null;
  const cause = isObject(data) ? data.cause : null;
  return isObject(cause) ? cause : null;
}
