import { type CSSProperties, useMemo } from "react";
import { ensureContrast, MIN_TEXT_CONTRAST, mixColors } from "../../../common/color-math.js";
import { BLUEPRINT_COLORS, COLOR_VALUES } from "../../../common/lab/vocabulary.js";
import { useResolvedThemeId } from "../../theme/appearance-store.js";
import { paletteById } from "../../theme/palettes.js";
import type { LabColor } from "../model/tables.js";

/** The share of amber in a note's background. `.lab-note` in canvas.css has the same. */
const NOTE_TINT = 0.1;

/** Returns the CSS colour for text. Only works inside an element that has `useTextColors`. */
export function labTextColor(color: LabColor): string {
  return color === "accent" || color === "muted" ? `var(--text-color-${color})` : `var(--lab-text-${color})`;
}

/**
 * Returns a style with the Lab's text colours, adjusted so that they are readable on every surface of the canvas. Set
 * it on the canvas itself, so that exported pictures have these colours too.
 */
export function useTextColors(): CSSProperties {
  const themeId = useResolvedThemeId();
  return useMemo(() => {
    const { bgPrimary, bgSecondary, bgTertiary } = paletteById(themeId).colors;
    const surfaces = [bgSecondary, bgTertiary, mixColors(bgPrimary, COLOR_VALUES.amber, NOTE_TINT)];
    const readable = (color: string) =>
      surfaces.reduce((text, surface) => ensureContrast(text, surface, MIN_TEXT_CONTRAST), color);
    return Object.fromEntries(
      BLUEPRINT_COLORS.map((color) => [`--lab-text-${color}`, readable(COLOR_VALUES[color])]),
    );
  }, [themeId]);
}
