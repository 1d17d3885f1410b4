import type { FocusTurnState } from "../../../common/focus/live-events.js";
import type { Tone } from "../../kit/tone.js";

export interface BadgeText {
  label: string;
  tone: Tone;
}

/** Says what a session's agent is doing. Null if it isn't running. */
export function turnBadge(running: boolean, turn: FocusTurnState): BadgeText | null {
  if (!running) return null;
  if (turn === "working") return { label: "Claude working", tone: "running" };
  if (turn === "waiting") return { label: "Claude needs you", tone: "warn" };
  return { label: "Running", tone: "running" };
}

const MINUTE_MS = 60_000;

/** Describes the tracked time. Empty if there is none. */
export function trackedTimeText(ms: number): string {
  if (ms <= 0) return "";
  const minutes = Math.floor(ms / MINUTE_MS);
  if (minutes === 0) return "<1m";
  const hours = Math.floor(minutes / 60);
  return hours > 0 ? `${hours}h ${minutes % 60}m` : `${minutes}m`;
}

/** Returns a model's id without its prefix and date. */
export function shortModelLabel(model: string): string {
  return model.replace(/^claude-/, "").replace(/-\d{8}$/, "");
}

/** Rounds to one decimal, and leaves out ".0". */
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

/** Returns the host with its port. An invalid URL is returned as it is. */
export function hostOfUrl(url: string): string {
  try {
    return new URL(url).host;
  } catch {
    return url;
  }
}
