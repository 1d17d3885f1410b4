import type { FocusColor } from "../../../common/records/focus-session.js";

/** The colours that users can give a session. All are light enough for dark text. */
const fills: Record<FocusColor, string> = {
  red: "bg-[#f07682]",
  blue: "bg-[#6ea3f5]",
  green: "bg-[#5cc977]",
  yellow: "bg-[#efc14a]",
  purple: "bg-[#b491f5]",
  orange: "bg-[#f2994f]",
  pink: "bg-[#ee84c0]",
  cyan: "bg-[#4fc7d6]",
};

const tints: Record<FocusColor, string> = {
  red: "bg-[#f07682]/16",
  blue: "bg-[#6ea3f5]/16",
  green: "bg-[#5cc977]/16",
  yellow: "bg-[#efc14a]/16",
  purple: "bg-[#b491f5]/16",
  orange: "bg-[#f2994f]/16",
  pink: "bg-[#ee84c0]/16",
  cyan: "bg-[#4fc7d6]/16",
};

export const sessionColors: readonly FocusColor[] = [
  "red",
  "blue",
  "green",
  "yellow",
  "purple",
  "orange",
  "pink",
  "cyan",
];

/** Returns the classes for dots, swatches and round marks that contain a letter. */
export function colorFill(color: FocusColor | null | undefined): string {
  return color ? `${fills[color]} text-[#15171d]` : "bg-muted text-bg";
}

/** Returns the class for the background of large areas. */
export function colorTint(color: FocusColor | null | undefined): string {
  return color ? tints[color] : "bg-surface-2";
}
