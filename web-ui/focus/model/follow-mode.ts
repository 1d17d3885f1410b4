import { readStored, writeStored } from "../../shell/stored.js";

/**
 * Whether each file that the agent changes opens by itself. "paused": not until the turn ends, because the user is
 * looking at something else.
 */
export type FollowMode = "on" | "paused" | "off";

const FOLLOW_KEY = "voxbury:focusFollow";

export function nextFollowMode(mode: FollowMode, action: "toggle" | "moved" | "turn-ended"): FollowMode {
  if (action === "toggle") return mode === "on" ? "off" : "on";
  if (action === "moved") return mode === "on" ? "paused" : mode;
  return mode === "paused" ? "on" : mode;
}

export function readFollowMode(): FollowMode {
  return readStored(FOLLOW_KEY) === "off" ? "off" : "on";
}

export function writeFollowMode(mode: FollowMode): void {
  writeStored(FOLLOW_KEY, mode === "off" ? "off" : "on");
}
