/*
 * Words and colours the badge that shows how a card relates to the agreed scope. The text and the
 * tone are chosen separately from the same `badge` string, so a new kind has to be added to both
 * functions.
 */
import { Badge } from "../kit/badge.js";
import type { Tone } from "../kit/tone.js";

/** How a card relates to the scope that was agreed with the client. */
export interface ScopeEntry {
  badge: string;
  itemTitle?: string | null;
}

const MAX_TITLE = 40;

export function scopeBadgeText({ badge, itemTitle }: ScopeEntry): string {
  const full = itemTitle ?? "";
  // The ellipsis counts towards the limit: a title of 41 characters keeps 39 and ends up 40 long.
  const title = full.length > MAX_TITLE ? `${full.slice(0, MAX_TITLE - 1)}…` : full;
  switch (badge) {
    case "out":
      return "Out of scope?";
    case "partial":
      return "Partly in scope";
    case "linked":
      return `S·${title}`;
    // Any other value is treated as a suggestion, matching the "accent" tone.
    default:
      return `Suggested: ${title}`;
  }
}

export function scopeBadgeTone(badge: string): Tone {
  if (badge === "out") return "blocked";
  if (badge === "partial") return "warn";
  return badge === "linked" ? "done" : "accent";
}

export function ScopeBadge({ entry }: { entry?: ScopeEntry | null }) {
  if (!entry) return null;
  const text = scopeBadgeText(entry);
  // The tooltip holds the full title, which the badge may cut. A missing or empty title falls back
  // to the badge's text.
  return (
    <Badge tone={scopeBadgeTone(entry.badge)} title={entry.itemTitle || text}>
      <span className="truncate">{text}</span>
    </Badge>
  );
}

export function scopeSuggestionText(titles: readonly string[]): string {
  return `Claude suggests: ${titles.join(", ")}. Link it?`;
}
