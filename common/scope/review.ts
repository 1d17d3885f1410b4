import type { ScopeDocument, ScopeItem } from "../records/scope.js";

/** A saved item that was merged into another one. Its links move to that item, too. */
export interface ScopeMerge {
  from: string;
  into: string;
}

/** The document after an edit, and the items that the edit merged. */
export interface ScopeEdit {
  doc: ScopeDocument;
  merges: ScopeMerge[];
}

/** An item that can't be deleted, because work is linked to it. */
export interface BlockedItem {
  item: ScopeItem;
  links: { kind: string; ref: string; title: string }[];
}

/** A document under review, and how its edits affect the saved one. */
export interface ScopeReview {
  doc: ScopeDocument;
  merges: ScopeMerge[];
  blocked: BlockedItem[];
}

const edit = (doc: ScopeDocument): ScopeEdit => ({ doc, merges: [] });

export function changeScopeItem(doc: ScopeDocument, id: string, part: Partial<ScopeItem>): ScopeEdit {
  return edit({ ...doc, items: doc.items.map((item) => (item.id === id ? { ...item, ...part } : item)) });
}

export function deleteScopeItems(doc: ScopeDocument, ids: ReadonlySet<string>): ScopeEdit {
  return edit({ ...doc, items: doc.items.filter(({ id }) => !ids.has(id)) });
}

export function moveScopeItems(doc: ScopeDocument, ids: ReadonlySet<string>, milestoneId: string): ScopeEdit {
  if (!doc.milestones.some(({ id }) => id === milestoneId)) return edit(doc);
  return edit({
    ...doc,
    items: doc.items.map((item) => (ids.has(item.id) ? { ...item, milestoneId } : item)),
  });
}

/** `knownIds` are the ids of all items that may still have linked work. The new item must not get one of them. */
export function addScopeItem(
  doc: ScopeDocument,
  milestoneId: string,
  title: string,
  knownIds: Iterable<string> = [],
): ScopeEdit {
  const name = title.trim();
  if (!name || !doc.milestones.some(({ id }) => id === milestoneId)) return edit(doc);
  let highest = 0;
  for (const id of [...doc.items.map((item) => item.id), ...knownIds])
    highest = Math.max(highest, Number(/^N(\d{1,9})$/.exec(id)?.[1] ?? 0));
  const item = { id: `N${highest + 1}`, title: name, description: "", milestoneId };
  return edit({
    ...doc,
    items: [...doc.items, { ...item, sourceRef: "Added in review", sourceVerified: false }],
  });
}

/**
 * Merges one item into another, which keeps its id, title and position. The other item's words are added to the
 * description, otherwise nobody would know that they were agreed.
 */
export function mergeScopeItems(doc: ScopeDocument, from: string, into: string): ScopeEdit {
  const other = doc.items.find(({ id }) => id === from);
  const target = doc.items.find(({ id }) => id === into);
  if (!other || !target || other === target) return edit(doc);
  const { sourceRef } = target;
  const merged: ScopeItem = {
    ...target,
    description: [target.description, other.description.trim() || other.title]
      .flatMap((text) => text.trim() || [])
      .join(" "),
    sourceRef: sourceRef.split("; ").includes(other.sourceRef)
      ? sourceRef
      : `${sourceRef}; ${other.sourceRef}`,
    sourceVerified: target.sourceVerified && other.sourceVerified,
  };
  const items = doc.items.flatMap((item) => (item === other ? [] : item === target ? merged : item));
  return { doc: { ...doc, items }, merges: [{ from, into }] };
}

/** Merges all chosen items into the first of them. */
export function mergeChosenItems(doc: ScopeDocument, ids: ReadonlySet<string>): ScopeEdit {
  const [first, ...others] = doc.items.filter(({ id }) => ids.has(id));
  let result = edit(doc);
  for (const { id } of others) {
    const next = mergeScopeItems(result.doc, id, first?.id ?? "");
    result = { doc: next.doc, merges: [...result.merges, ...next.merges] };
  }
  return result;
}

/** Restores a deleted item. If its milestone no longer exists, it is added to the first one. */
export function restoreScopeItem(doc: ScopeDocument, item: ScopeItem): ScopeDocument {
  const [first] = doc.milestones;
  if (!first || doc.items.some(({ id }) => id === item.id)) return doc;
  const isHomeless = !doc.milestones.some(({ id }) => id === item.milestoneId);
  return { ...doc, items: [...doc.items, isHomeless ? { ...item, milestoneId: first.id } : item] };
}

/**
 * Applies an edit to a review. `saved` is the document in the cloud, or null if there is none yet. Only records merges
 * of items in that document, because no others can have links.
 */
export function applyScopeEdit(
  review: ScopeReview,
  { doc, merges: newMerges }: ScopeEdit,
  saved: ScopeDocument | null,
): ScopeReview {
  let { merges } = review;
  for (const { from, into } of newMerges) {
    merges = merges.map((merge) => (merge.into === from ? { ...merge, into } : merge));
    if (saved?.items.some(({ id }) => id === from)) merges = [...merges, { from, into }];
  }
  const items = new Map(doc.items.map((item) => [item.id, item]));
  return {
    doc,
    merges: merges.filter(({ from, into }) => items.has(into) && !items.has(from)),
    blocked: review.blocked.filter(({ item }) => isSameItem(items.get(item.id), item)),
  };
}

/** Restores items that can't be deleted, and notes the work that is linked to each. */
export function blockScopeItems(
  review: ScopeReview,
  blocked: readonly { itemId: string; links: BlockedItem["links"] }[],
  saved: ScopeDocument,
): ScopeReview {
  let { doc } = review;
  for (const { itemId } of blocked) {
    const item = saved.items.find(({ id }) => id === itemId);
    if (item) doc = restoreScopeItem(doc, item);
  }
  const next = applyScopeEdit(review, edit(doc), saved);
  const notes = blocked.flatMap(({ itemId, links }) => {
    const item = doc.items.find(({ id }) => id === itemId);
    return item ? [{ item, links }] : [];
  });
  return { ...next, blocked: notes };
}

/** Explains why the document can't be saved yet. Null if it can. */
export function scopeReviewProblem({ items }: ScopeDocument): string | null {
  if (items.some(({ title }) => !title.trim())) return "Every item needs a title.";
  return items.some(({ sourceRef }) => !sourceRef.trim()) ? "Every item needs a source reference." : null;
}

export function isSameScope(one: ScopeDocument, other: ScopeDocument): boolean {
  if (one === other) return true;
  if (one.items.length !== other.items.length) return false;
  if (one.items.some((item, index) => !isSameItem(item, other.items[index]))) return false;
  return JSON.stringify({ ...one, items: [] }) === JSON.stringify({ ...other, items: [] });
}

function isSameItem(one: ScopeItem | undefined, other: ScopeItem | undefined): boolean {
  return one === other || (!!one && !!other && ITEM_FIELDS.every((field) => one[field] === other[field]));
}

const ITEM_FIELDS = ["id", "title", "description", "milestoneId", "sourceRef", "sourceVerified"] as const;
