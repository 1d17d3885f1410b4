import { dayText } from "./dates.js";

const MINUTE_MS = 60_000;

export function startFailureMessage(error: unknown): string {
  const message = error instanceof Error ? error.message.trim() : "";
  return message
    ? `Could not start this task: ${message}`
    : "Could not start this task, and no reason came back.";
}

/** Returns an age such as "5m ago". Empty if the text isn't a time. */
export function timeAgo(iso: string, now: number = Date.now()): string {
  const minutes = Math.floor((now - Date.parse(iso)) / MINUTE_MS);
  if (Number.isNaN(minutes)) return "";
  if (minutes < 1) return "just now";
  if (minutes < 60) return `${minutes}m ago`;
  const hours = Math.floor(minutes / 60);
  return hours < 24 ? `${hours}h ago` : `${Math.floor(hours / 24)}d ago`;
}

/**
 * Returns a text such as "Dec 31, 2026". Returns "Never" if there is no time. A text that isn't a time stays as it is.
 */
export function formatDateOrNever(time: string | number | null | undefined): string {
  return time ? dayText(time) || String(time) : "Never";
}

/** Blue, green, amber, purple, pink, teal, rose, indigo: all dark enough for white letters. */
const AVATAR_COLORS = [
  "bg-[#2b63b8] text-paper",
  "bg-[#2a7547] text-paper",
  "bg-[#8f5a06] text-paper",
  "bg-[#7242b3] text-paper",
  "bg-[#a63a7c] text-paper",
  "bg-[#1c7073] text-paper",
  "bg-[#b03a50] text-paper",
  "bg-[#4b55b8] text-paper",
];

/** The same name always gets the same colour. */
export function avatarColorClass(name: string): string {
  let hash = 5381;
  for (let index = 0; index < name.length; index++) hash = (hash * 33 + name.charCodeAt(index)) | 0;
  return AVATAR_COLORS[Math.abs(hash) % AVATAR_COLORS.length] ?? "";
}
