/*
 * Remembers whether diffs are shown side by side or inline; missing or unknown values count as
 * "side".
 */
import { readStored, writeStored } from "../../shell/stored.js";

export type DiffStyle = "side" | "inline";

const STYLE_KEY = "voxbury:focusDiffStyle";

export function readDiffStyle(): DiffStyle {
  return readStored(STYLE_KEY) === "inline" ? "inline" : "side";
}

export function writeDiffStyle(style: DiffStyle): void {
  writeStored(STYLE_KEY, style);
}
