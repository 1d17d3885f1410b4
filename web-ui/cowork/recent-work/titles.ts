import { withFileNames } from "../../../common/cowork/chip-input-files.js";
import type { IconName } from "../../kit/icon.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";

const icons: Partial<Record<string, IconName>> = {
  email: "envelope",
  "marketing-email": "envelope",
  dev: "wrench",
  content: "write",
  research: "search",
  chat: "comment",
  dna: "palette",
  marketing: "megaphone",
  "marketing-plan": "diagram",
  "social-plan": "megaphone",
  "email-plan": "envelope",
  "ads-plan": "bolt",
  security: "shield",
  wpdeploy: "swap",
  "site-update": "refresh",
  proposal: "file",
  studio: "sparkles",
  seo: "link",
  ads: "bolt",
};

export function itemTypeIcon(type: string): IconName {
  return (Object.hasOwn(icons, type) && icons[type]) || "file";
}

/** Pictures with what joins and colours them. Not `\p{Emoji}`, which holds the digits. */
const LEADING_PICTURES = /^(?:\p{Extended_Pictographic}|[\u{1F3FB}-\u{1F3FF}]|\uFE0F|\u200D)+\s*/u;
const ADDRESS = /^https?:\/\/(?:www\.)?(\S+?)\/*$/i;

/** A title as a narrow list shows it: without the pictures before it, and an address by its host and path. */
export function displayTitle(title: string): string {
  const text = title.trim().replace(LEADING_PICTURES, "");
  return (ADDRESS.exec(text)?.[1] ?? text) || title;
}

/** What was filled in first for a chip: all runs of one have its name. Null for what names itself. */
export function firstAnswer(item: CoworkItem): string | null {
  const line = item.kind === "chip-run" && item.input.prompt?.trim().split("\n", 1)[0];
  return line ? withFileNames(line) : null;
}
