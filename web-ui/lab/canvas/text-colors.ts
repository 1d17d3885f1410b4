import { type CSSProperties, useMemo } from "react";
import { ensureContrast, MIN_TEXT_CONTRAST, mixColors } from "../../../common/color-math.js";
import { BLUEPRINT_COLORS, COLOR_VALUES } from "../../../common/lab/vocabulary.js";
import { useResolvedThemeId } from "../../theme/appearance-store.js";
import { paletteById } from "../../theme/palettes.js";
import type { LabColor } from "../model/tables.js";

/** How much of its amber a note is filled with. */
const NOTE_TINT = 0.1;

/** For text in a colour of the Lab, below an element that has `useTextColors`. */
export function labTextColor(color: LabColor): string {
  return color === "accent" || color === "muted" ? `var(--text-color-${color})` : `var(--lab-text-${color})`;
}

/**
 * The Lab's colours, moved until they can be read on whatever of the canvas holds text: many are too pale on light
 * surfaces. They are the canvas's own style, so that its pictures have them too.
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
