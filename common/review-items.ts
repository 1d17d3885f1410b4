/** A submission to the organization's memory that nobody has approved yet. */
export interface ReviewItem {
  /** Milliseconds since the epoch. */
  createdAt: number;
  /** A project's slug. Null if it is about the whole organization. */
  project: string | null;
  source: string;
  author?: string | null;
}

const SOURCE_LABELS = new Map([
  ["grok", "Grok"],
  ["chatgpt", "ChatGPT"],
  ["gemini", "Gemini"],
  ["claude", "Claude"],
]);

/** "From Claude · Ada · 3/4/2026". The caller formats the time. */
export function reviewItemMeta({ source, author }: ReviewItem, time: string): string {
  return [`From ${SOURCE_LABELS.get(source) ?? source}`, author, time].filter(Boolean).join(" · ");
}

export interface ReviewGroup<Item> {
  label: string;
  items: Item[];
}

/** Sorts the items with the newest first, and the groups by their newest item. */
export function groupReviewItemsByProject<Item extends ReviewItem>(
  items: readonly Item[],
): ReviewGroup<Item>[] {
  const groups = new Map<string | null, ReviewGroup<Item>>();
  for (const item of [...items].sort((a, b) => b.createdAt - a.createdAt)) {
    const group = groups.get(item.project);
    if (group) group.items.push(item);
    else groups.set(item.project, { label: item.project ?? "Organization-wide", items: [item] });
  }
  return [...groups.values()];
}
