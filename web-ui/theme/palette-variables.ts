import {
  contrastRatio,
  ensureContrast,
  lighten,
  MIN_TEXT_CONTRAST,
  mixColors,
  readableTextOn,
  relativeLuminance,
  rgbaOf,
} from "../../common/color-math.js";
import type { AppPalette, PaletteMode } from "./palettes.js";

export type CssVariables = Record<`--${string}`, string>;

/** The state colours that no palette brings. The style sheet holds the same values. */
export const stateColors: Record<PaletteMode, Record<"running" | "review" | "warn" | "done", string>> = {
  dark: { running: "#5cc977", review: "#62a8f2", warn: "#efc14a", done: "#3f9c9a" },
  light: { running: "#1f9148", review: "#2f6fd0", warn: "#ab7600", done: "#14626a" },
};

/** With one floor for all, main, secondary and faint text would be the same grey in many palettes. */
const INK_CONTRAST = 7;
const MUTED_CONTRAST = 5.5;
const BORDER_CONTRAST = 3;
/** How much of its tone a badge is filled with. */
const BADGE_TINT = 0.14;

/** The palette as it is: surfaces, lines, fills. */
export function paletteCssVariables({ colors, mode }: AppPalette): CssVariables {
  const isDark = mode === "dark";
  const accentTint = mixColors(colors.bgSecondary, colors.accent, 0.2);
  const isAccentFgClear = contrastRatio(colors.accentFg, colors.accent) >= MIN_TEXT_CONTRAST;
  return {
    "--color-bg": colors.bgPrimary,
    "--color-surface-1": colors.bgSecondary,
    "--color-surface-2": colors.bgTertiary,
    "--color-elev": lighten(colors.bgTertiary, isDark ? 0.05 : 0.5),
    "--color-field": isDark ? colors.bgTertiary : lighten(lightestOf(colors), 0.7),
    "--color-hairline": rgbaOf(colors.fgPrimary, isDark ? 0.1 : 0.12),
    "--color-hairline-strong": rgbaOf(colors.fgPrimary, isDark ? 0.15 : 0.18),
    "--color-ink": colors.fgPrimary,
    "--color-muted": colors.fgSecondary,
    "--color-faint": colors.fgMuted,
    "--color-accent": colors.accent,
    "--color-accent-soft": rgbaOf(colors.accent, 0.16),
    "--color-accent-ink": isAccentFgClear ? colors.accentFg : readableTextOn(colors.accent),
    "--color-accent-text": ensureContrast(colors.accent, accentTint, MIN_TEXT_CONTRAST),
    "--color-blocked": colors.danger,
  };
}

/** The palette's text colours, moved until they can be read on every surface, on a badge's tint and on fills. */
export function textCssVariables(palette: AppPalette): CssVariables {
  const { colors, mode } = palette;
  const surface = hardestSurface(palette);
  const tones = { accent: colors.accent, blocked: colors.danger, ...stateColors[mode] };
  const variables: CssVariables = {
    "--text-color-ink": ensureContrast(colors.fgPrimary, surface, INK_CONTRAST),
    "--text-color-muted": ensureContrast(colors.fgSecondary, surface, MUTED_CONTRAST),
    "--text-color-faint": ensureContrast(colors.fgMuted, surface, MIN_TEXT_CONTRAST),
    "--text-color-neutral-badge": onTint(colors.fgSecondary, surface),
    "--text-color-on-blocked": readableTextOn(colors.danger),
    "--text-color-on-done": readableTextOn(stateColors[mode].done),
    "--color-contrast-border": ensureContrast(colors.fgMuted, surface, BORDER_CONTRAST),
  };
  for (const [tone, color] of Object.entries(tones)) {
    variables[`--text-color-${tone}`] = ensureContrast(color, surface, MIN_TEXT_CONTRAST);
    variables[`--text-color-${tone}-badge`] = onTint(color, surface);
  }
  return variables;
}

/** What waits for words is the brightest of a light page: a grey field looks switched off. */
function lightestOf({ bgPrimary, bgSecondary }: AppPalette["colors"]): string {
  return relativeLuminance(bgPrimary) > relativeLuminance(bgSecondary) ? bgPrimary : bgSecondary;
}

/** The surface closest to the text: the lightest of a dark palette, the darkest of a light one. */
function hardestSurface(palette: AppPalette): string {
  const variables = paletteCssVariables(palette);
  const surfaces = [
    variables["--color-bg"],
    variables["--color-surface-1"],
    variables["--color-surface-2"],
    variables["--color-elev"],
  ]
    .filter((color) => color !== undefined)
    .sort((one, other) => relativeLuminance(one) - relativeLuminance(other));
  return (palette.mode === "dark" ? surfaces.at(-1) : surfaces[0]) ?? palette.colors.bgPrimary;
}

function onTint(color: string, surface: string): string {
  return ensureContrast(color, mixColors(surface, color, BADGE_TINT), MIN_TEXT_CONTRAST);
}
