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

/** The state colours, which don't depend on the palette. The style sheet must have the same values. */
export const stateColors: Record<PaletteMode, Record<"running" | "review" | "warn" | "done", string>> = {
  dark: { running: "#5cc977", review: "#62a8f2", warn: "#efc14a", done: "#3f9c9a" },
  light: { running: "#1f9148", review: "#2f6fd0", warn: "#ab7600", done: "#14626a" },
};

/** The colours of code in an editor that follows the app's theme. Each palette adjusts them until they are readable. */
const syntaxColors: Record<PaletteMode, Readonly<Record<string, string>>> = {
  dark: {
    keyword: "#c4a1f5",
    string: "#9fd08a",
    function: "#86bdf7",
    type: "#e6c57e",
    variable: "#dadee6",
    property: "#8fc7d8",
    number: "#e8ab80",
    operator: "#aeb6c3",
    tag: "#f29aa5",
    comment: "#9aa3b1",
    meta: "#dba6d2",
    invalid: "#ff8a8a",
  },
  light: {
    keyword: "#7439ae",
    string: "#28642f",
    function: "#2155a8",
    type: "#7d5200",
    variable: "#2b303b",
    property: "#1a5f6c",
    number: "#8f3f10",
    operator: "#4d5563",
    tag: "#a02f46",
    comment: "#59616f",
    meta: "#82387d",
    invalid: "#b81d29",
  },
};

/** These minimum contrasts differ, otherwise main, secondary and faint text would be the same grey in many palettes. */
const INK_CONTRAST = 7;
const MUTED_CONTRAST = 5.5;
/** Slightly more than required, because the browser rounds mixed colours differently. */
const TEXT_CONTRAST = MIN_TEXT_CONTRAST + 0.1;
const BORDER_CONTRAST = 3;
/** How much of its tone the background of a badge contains. */
const BADGE_TINT = 0.14;
/** The share of the accent colour in the background of something selected, such as a row of a list. */
const CHOSEN_TINT = 0.16;
/** The share of green or red in the background of an added or removed line. */
const CHANGED_TINT = 0.12;

/** Returns the palette's colours for surfaces, borders and fills. Text uses `textCssVariables`. */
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
    "--color-accent-soft": rgbaOf(colors.accent, CHOSEN_TINT),
    "--color-accent-ink": isAccentFgClear ? colors.accentFg : readableTextOn(colors.accent),
    "--color-accent-text": ensureContrast(colors.accent, accentTint, MIN_TEXT_CONTRAST),
    "--color-blocked": colors.danger,
  };
}

/** Returns the palette's text colours, adjusted until they are readable on every surface, tint and fill. */
export function textCssVariables(palette: AppPalette): CssVariables {
  const { colors, mode } = palette;
  const surface = hardestSurface(palette);
  const tones = { accent: colors.accent, blocked: colors.danger, ...stateColors[mode] };
  const variables: CssVariables = {
    "--text-color-ink": ensureContrast(colors.fgPrimary, surface, INK_CONTRAST),
    "--text-color-muted": ensureContrast(colors.fgSecondary, surface, MUTED_CONTRAST),
    "--text-color-faint": readableOn(colors.fgMuted, surface),
    "--text-color-neutral-badge": onTint(colors.fgSecondary, surface),
    "--text-color-on-blocked": readableTextOn(colors.danger),
    "--text-color-on-done": readableTextOn(stateColors[mode].done),
    "--color-contrast-border": ensureContrast(colors.fgMuted, surface, BORDER_CONTRAST),
  };
  for (const [tone, color] of Object.entries(tones)) {
    variables[`--text-color-${tone}`] = readableOn(color, surface);
    variables[`--text-color-${tone}-badge`] = onTint(color, surface);
  }
  const changedLine = hardestChangedLine(palette);
  for (const [role, color] of Object.entries(syntaxColors[mode])) {
    variables[`--app-syntax-${role}`] = readableOn(color, changedLine);
  }
  return variables;
}

/**
 * Returns the brighter background, of the page or of panels. On a light page, input fields must be even brighter,
 * because a grey field looks disabled.
 */
function lightestOf({ bgPrimary, bgSecondary }: AppPalette["colors"]): string {
  return relativeLuminance(bgPrimary) > relativeLuminance(bgSecondary) ? bgPrimary : bgSecondary;
}

/** Returns the background with the least contrast to text, of all that lists and panels can have. */
function hardestSurface(palette: AppPalette): string {
  const variables = paletteCssVariables(palette);
  const surfaces = [
    variables["--color-bg"],
    variables["--color-surface-1"],
    variables["--color-surface-2"],
    variables["--color-elev"],
  ].filter((color) => color !== undefined);
  const { bgPrimary, bgSecondary, accent } = palette.colors;
  const chosen = [bgPrimary, bgSecondary].map((color) => mixColors(color, accent, CHOSEN_TINT));
  return hardestOf(palette, [...surfaces, ...chosen]);
}

/**
 * Returns the background with the least contrast to code, which is on the page and on panels, and may be in an added or
 * removed line.
 */
function hardestChangedLine(palette: AppPalette): string {
  const { bgPrimary, bgSecondary, danger } = palette.colors;
  const lines = [bgPrimary, bgSecondary].flatMap((ground) =>
    [stateColors[palette.mode].running, danger].map((tone) => mixColors(ground, tone, CHANGED_TINT)),
  );
  return hardestOf(palette, [bgPrimary, bgSecondary, ...lines]);
}

/**
 * Returns the lightest background of a dark palette, or the darkest of a light one, because text is hardest to read
 * there.
 */
function hardestOf({ mode, colors }: AppPalette, grounds: readonly string[]): string {
  const sorted = grounds.toSorted((one, other) => relativeLuminance(one) - relativeLuminance(other));
  return (mode === "dark" ? sorted.at(-1) : sorted[0]) ?? colors.bgPrimary;
}

function onTint(color: string, surface: string): string {
  return readableOn(color, mixColors(surface, color, BADGE_TINT));
}

/**
 * Adjusts the colour until it is readable. On the medium greys of some palettes, that isn't possible, so this returns
 * pure white or black.
 */
function readableOn(color: string, ground: string): string {
  const moved = ensureContrast(color, ground, TEXT_CONTRAST);
  return contrastRatio(moved, ground) < MIN_TEXT_CONTRAST ? readableTextOn(ground) : moved;
}
