import type { FocusTurnState } from "../../../common/focus/live-events.js";
import type { Tone } from "../../kit/tone.js";

export interface BadgeText {
  label: string;
  tone: Tone;
}

/** What a session's agent does; null when it doesn't run. */
export function turnBadge(running: boolean, turn: FocusTurnState): BadgeText | null {
  if (!running) return null;
  if (turn === "working") return { label: "Claude working", tone: "running" };
  if (turn === "waiting") return { label: "Claude needs you", tone: "warn" };
  return { label: "Running", tone: "running" };
}

const MINUTE_MS = 60_000;

/** Empty when nothing was tracked. */
export function trackedTimeText(ms: number): string {
  if (ms <= 0) return "";
  const minutes = Math.floor(ms / MINUTE_MS);
  if (minutes === 0) return "<1m";
  const hours = Math.floor(minutes / 60);
  return hours > 0 ? `${hours}h ${minutes % 60}m` : `${minutes}m`;
}

/** A model's id without its maker and its day. */
export function shortModelLabel(model: string): string {
  return model.replace(/^claude-/, "").replace(/-\d{8}$/, "");
}

/** With one decimal, unless that is a nought. */
const shortNumber = (value: number) => value.toFixed(1).replace(/\.0$/, "");

export function compactCount(count: number): string {
  if (count < 1_000) return String(count);
  if (count < 10_000) return `${shortNumber(count / 1_000)}k`;
  if (count < 999_500) return `${Math.round(count / 1_000)}k`;
  return `${shortNumber(count / 1_000_000)}M`;
}

export function costText(dollars: number): string {
  return dollars > 0 && dollars < 0.005 ? "<$0.01" : `$${dollars.toFixed(2)}`;
}

/** With the port. An address that is none shows as it is. */
export function hostOfUrl(url: string): string {
  try {
    return new URL(url).host;
  } catch {
    return url;
  }
}
