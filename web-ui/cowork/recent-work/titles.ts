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

/** Emoji, with the characters that join and colour them. `\p{Emoji}` would also match digits. */
const LEADING_EMOJI = /^(?:\p{Extended_Pictographic}|[\u{1F3FB}-\u{1F3FF}]|\uFE0F|\u200D)+\s*/u;
const ADDRESS = /^https?:\/\/(?:www\.)?(\S+?)\/*$/i;

/** Shortens a title for a narrow list: removes emoji at the start, and reduces a web address to its host and path. */
export function displayTitle(title: string): string {
  const text = title.trim().replace(LEADING_EMOJI, "");
  return (ADDRESS.exec(text)?.[1] ?? text) || title;
}

/**
 * Returns the first line that the user filled in for a chip, because all runs of a chip have the same title. Null for
 * other items.
 */
export function firstAnswer(item: CoworkItem): string | null {
  const line = item.kind === "chip-run" && item.input.prompt?.trim().split("\n", 1)[0];
  return line ? withFileNames(line) : null;
}
