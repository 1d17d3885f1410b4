import { ownValue } from "../../../common/json.js";
import type { ScopeDocument, ScopeMilestone, ScopeState } from "../../../common/records/scope.js";
import { truncateText } from "../../../common/truncate-text.js";

type ScopeStatus = NonNullable<ScopeState["status"]>;

export interface SummaryOptions {
  descriptions: boolean;
  /** The number of items that are left out at the end. */
  hiddenItems: number;
  /** Whether exclusions are only named by their ids. */
  exclusionIds: boolean;
  /** The maximum number of unfinished items that are named for a late phase. */
  warningTitles: number;
}

const MAX_CHARACTERS = 8_000;
const CLOSING =
  "If the task matches no scope item or matches an exclusion, tell the developer before writing code and name the closest item.";

const FULL: SummaryOptions = { descriptions: true, hiddenItems: 0, exclusionIds: false, warningTitles: 10 };

/** Returns the scope that was agreed with the client, with as much detail as fits into an agent's prompt. */
export function scopeSummaryText(doc: ScopeDocument, status: ScopeStatus): string {
  const textWith = (options: Partial<SummaryOptions>) =>
    scopeSummaryLines(doc, status, { ...FULL, ...options });
  const fits = (text: string) => text.length <= MAX_CHARACTERS;

  const short = { descriptions: false };
  const hidden = { ...short, hiddenItems: doc.items.length };
  const wholes = [{}, short];
  for (const options of wholes) {
    const text = textWith(options);
    if (fits(text)) return text;
  }
  if (doc.items.length > 0 && fits(textWith(hidden))) {
    // The text gets shorter with each item that is left out, so a binary search finds the longest one that fits.
    let tooFew = 0;
    let enough = doc.items.length;
    while (enough - tooFew > 1) {
      const middle = Math.floor((tooFew + enough) / 2);
      if (fits(textWith({ ...short, hiddenItems: middle }))) enough = middle;
      else tooFew = middle;
    }
    return textWith({ ...short, hiddenItems: enough });
  }
  const byId = textWith({ ...hidden, exclusionIds: true });
  if (fits(byId)) return byId;
  const shortest = textWith({ ...hidden, exclusionIds: true, warningTitles: 3 });
  if (fits(shortest)) return shortest;
  return `${shortest.slice(0, MAX_CHARACTERS - CLOSING.length - 2)}\n\n${CLOSING}`;
}

export function scopeSummaryLines(doc: ScopeDocument, status: ScopeStatus, options: SummaryOptions): string {
  const { descriptions, hiddenItems, exclusionIds } = options;
  const lines = ["Project scope (agreed SOW). Keep work inside it.", ""];
  for (const { id, name, start, due } of doc.milestones) {
    const dates = `${start ?? "no start"} → ${due ?? "no due"}`;
    lines.push(`${truncateText(name, 60)} · ${dates} · ${ownValue(status.milestones, id) ?? "no_dates"}`);
  }
  lines.push("");
  for (const { id, title, description } of doc.items.slice(0, doc.items.length - hiddenItems)) {
    const details = descriptions ? truncateText(description, 160) : "";
    lines.push(`${shortId(id)} ${truncateText(title, 80)}${details && ` — ${details}`}`);
  }
  if (hiddenItems > 0)
    lines.push(`(${hiddenItems} more items not listed. Ask the developer for the full scope.)`);
  if (doc.exclusions.length > 0) {
    lines.push("", "Exclusions (out of scope):");
    for (const { id, text } of doc.exclusions)
      lines.push(exclusionIds ? shortId(id) : `${shortId(id)} ${truncateText(text, 120)}`);
  }
  const warnings = doc.milestones.flatMap(
    (phase) => warningOf(phase, doc, status, options.warningTitles) ?? [],
  );
  if (warnings.length > 0) lines.push("", ...warnings);
  lines.push("", CLOSING);
  return lines.join("\n");
}

const shortId = (id: string) => id.slice(-6);

/** Names the unfinished items of a phase that is late or at risk. Null if there is nothing to warn about. */
function warningOf(
  { id, name, due }: ScopeMilestone,
  { items }: ScopeDocument,
  status: ScopeStatus,
  most: number,
): string | null {
  const phase = ownValue(status.milestones, id);
  if (due === null || (phase !== "behind" && phase !== "at_risk")) return null;
  const missing = items.filter(
    (item) => item.milestoneId === id && ownValue(status.items, item.id) !== "complete",
  );
  if (missing.length === 0) return null;
  const named = missing.slice(0, most).map(({ title }) => truncateText(title, 80));
  const more = missing.length - named.length;
  const titles = [named.join(", "), more > 0 ? `+${more} more` : ""].filter(Boolean).join(" ");
  const verb = phase === "behind" ? "was" : "is";
  return `WARNING: ${truncateText(name, 60)} ${verb} due ${due}; not complete: ${titles}`;
}
