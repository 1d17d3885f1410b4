import { writtenText } from "../../../common/cowork/written-text.js";
import { isObject, textOf } from "../../../common/json.js";
import { gmailDraftUrl } from "../../../common/mail/gmail-pages.js";
import type { IconName } from "../../kit/icon.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { displayTitle } from "../recent-work/titles.js";
import { exportsOf } from "../results/item-result.js";
import { type SavedRunFile, savedRunFile } from "../results/saved-run-file.js";

export type ResourceKind = "draft" | "source" | "card" | "export";

export interface Resource {
  id: string;
  kind: ResourceKind;
  label: string;
  itemId: string;
  /** The address to open. Only drafts and sources have one. */
  href?: string;
  /** The format of an export that can be made again. The file of any other export can only be opened from its item. */
  exportKind?: "markdown" | "docx";
  /** The exported file, if it is among the files of its run. */
  file?: SavedRunFile;
}

/** The kinds of resources, in the order in which they are listed. */
export const resourceKinds: readonly { kind: ResourceKind; heading: string; icon: IconName }[] = [
  { kind: "draft", heading: "Drafts", icon: "envelope" },
  { kind: "source", heading: "Sources", icon: "link" },
  { kind: "card", heading: "Cards", icon: "wrench" },
  { kind: "export", heading: "Exports", icon: "download" },
];

/** Returns what the items have made or link to. */
export function collectResources(items: readonly CoworkItem[]): Resource[] {
  return items.flatMap((item) => (item.archived ? [] : resourcesOf(item)));
}

function resourcesOf(item: CoworkItem): Resource[] {
  const { id: itemId, links, output } = item;
  const title = displayTitle(item.title);
  const draftId = links?.gmailDraftId;
  const found: Resource[] = [];
  if (draftId) {
    const label = title || "Gmail draft";
    found.push({ id: `${itemId}:draft`, kind: "draft", label, itemId, href: gmailDraftUrl(draftId) });
  }
  for (const [index, source] of listOf(output, "sources").entries()) {
    const href = textOf(source.url);
    const label = textOf(source.title) || href;
    if (href) found.push({ id: `${itemId}:source:${index}`, kind: "source", label, itemId, href });
  }
  if (links?.boardCardId) {
    found.push({ id: `${itemId}:card`, kind: "card", label: title || "Dev request", itemId });
  }
  for (const [index, { kind, ref }] of exportsOf(item).entries()) {
    if (kind !== "markdown" && kind !== "docx") continue;
    const file = savedRunFile(item, ref) ?? undefined;
    const label = file?.name ?? (ref.split(/[/\\]/).at(-1) || `${kind} export`);
    const exportKind = !file && exportDraft(item) ? kind : undefined;
    found.push({ id: `${itemId}:export:${index}`, kind: "export", label, itemId, exportKind, file });
  }
  const assetUrl = isObject(output) ? textOf(output.assetUrl) : "";
  if (assetUrl) found.push({ id: `${itemId}:asset`, kind: "export", label: title, itemId, href: assetUrl });
  return found;
}

/** Returns what an exported file would contain. Null if that would be only the title. */
export function exportDraft(
  item: Pick<CoworkItem, "title" | "output">,
): { title: string; body?: string; description?: string } | null {
  const { title, body, description } = writtenText(item);
  if (!body && !description) return null;
  return { title, ...(body && { body }), ...(description && { description }) };
}

function listOf(holder: unknown, name: string): Record<string, unknown>[] {
  const list = isObject(holder) ? holder[name] : null;
  return Array.isArray(list) ? list.map((entry: unknown) => (isObject(entry) ? entry : {})) : [];
}
