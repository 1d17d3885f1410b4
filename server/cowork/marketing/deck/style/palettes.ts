import { contrastRatio, MIN_TEXT_CONTRAST, mixColors } from "../../../../../common/color-math.js";
import type { PresentationDna } from "../../../../../common/cowork/plans/presentation.js";

type Palette = PresentationDna["palette"];

const ROLES = ["paper", "ink", "accent", "accent2", "on-accent", "muted", "tint", "dark-bg", "dark-fg"];

/** The colours of each palette, in the order of `ROLES`. */
const COLORS: Record<Palette, string> = {
  "ink-coral": "#F5F0E8 #16120F #F2705F #8A181B #16120F #665D52 #EBE2D4 #16120F #F5F0E8",
  "sand-oxblood": "#F6F1E7 #221C17 #A41E22 #C97B4A #F6F1E7 #6A6256 #ECE3D2 #221C17 #F6F1E7",
  "noir-gold": "#FAF8F2 #111111 #C6A15B #7A5C1E #111111 #6E6A61 #ECE8DD #0E0E0E #FAF8F2",
  "forest-cream": "#F3F5EE #14231A #2F6B4F #B47B3C #F3F5EE #5C6459 #E3E9DC #14231A #F3F5EE",
  "cobalt-bone": "#F4F5F7 #0F1728 #2E5BFF #1B2A4A #F4F5F7 #5A616B #E4E7EE #0F1728 #F4F5F7",
  "plum-blush": "#F7EFF2 #241320 #B23A6E #6D2450 #F7EFF2 #6F616B #EEDFE6 #241320 #F7EFF2",
  "slate-lime": "#F2F4F3 #1B2321 #8FBF3F #3B4A45 #1B2321 #5C6461 #E2E7E4 #1B2321 #F2F4F3",
  "carbon-red": "#F5F5F5 #141414 #E23A2E #8A181B #FFFFFF #666666 #E6E6E6 #141414 #F5F5F5",
};

/** Returns the colours of a page by the names of its CSS variables. Adds readable variants for text. */
export function pageColors(palette: Palette): Record<string, string> {
  const colors = Object.fromEntries(COLORS[palette].split(" ").map((color, index) => [ROLES[index], color]));
  const { ink = "", accent = "", accent2 = "", muted = "", tint = "" } = colors;
  const { "dark-bg": darkBg = "", "dark-fg": darkFg = "" } = colors;
  return {
    ...colors,
    "accent-text": readable(accent, ink, tint),
    "accent2-text": mixColors(accent2, ink, 0.4),
    "muted-text": readable(muted, ink, tint),
    "dark-accent-text": mixColors(darkFg, accent, 0.44),
    "dark-accent2-text": mixColors(darkFg, accent2, 0.52),
    "dark-muted-text": mixColors(darkBg, darkFg, 0.62),
  };
}

/**
 * Mixes in only as much ink as a colour needs to be readable. `ground` is the darkest background that it appears on.
 */
function readable(color: string, ink: string, ground: string): string {
  let share = 0;
  while (contrastRatio(mixColors(color, ink, share), ground) < MIN_TEXT_CONTRAST && share < 1) share += 0.05;
  return mixColors(color, ink, share);
}
