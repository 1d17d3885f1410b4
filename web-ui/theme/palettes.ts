/*
 * Holds the table of the app's palettes and the lookups on it. The rows are built once, when the
 * module loads: `palette` pairs a list of colours with the key names by position. `byId` then
 * indexes the finished table, so it has to come after it. Lookups by id fall back to `iris`
 * instead of failing, and the groups for display are put together from the group named in each
 * row. The CSS variables and the first-paint script both take their colours from here.
 */
import { colorsByKey } from "./color-row.js";

/**
 * Besides labelling a palette, the mode selects the state and syntax colours, how fields and
 * raised surfaces are lightened, and whether the lightest or the darkest background counts as
 * hardest for text.
 */
export type PaletteMode = "dark" | "light";
/**
 * A new group must also be added to `paletteGroupOrder`. The compiler doesn't ask for it, and
 * `paletteGroups` would leave out the group's palettes.
 */
export type PaletteGroup = "Plenara" | "Marrowby" | "Brambly" | "Modern" | "Classic" | "Accessible";

/**
 * The order is a contract with the colour lists in the table, which have 13 colours for these 13
 * keys. In the row of `iris`, the first colour, "#15171d", becomes `bgPrimary` and the eighth,
 * "#a39bff", becomes `accent`. Swapping two keys here would swap the colours of all palettes
 * without a type error.
 */
const paletteColorKeys = [
  "bgPrimary",
  "bgSecondary",
  "bgTertiary",
  "bgChrome",
  "fgPrimary",
  "fgSecondary",
  "fgMuted",
  "accent",
  "accentHover",
  "accentFg",
  "danger",
  "dangerFg",
  "border",
] as const;

/**
 * Derived from the list, so a key added there becomes part of `AppPalette` by itself. Each row
 * then needs one more colour at the same position.
 */
export type PaletteColorKey = (typeof paletteColorKeys)[number];

/**
 * The colours are the palette's raw values. Text on screen uses the adjusted ones from
 * `textCssVariables`, so a faint `fgMuted` here doesn't have to be readable by itself.
 */
export interface AppPalette {
  /**
   * Must be unique and should stay the same, because the browser's storage keeps it as the chosen
   * theme. After a renaming, the first-paint script no longer finds a stored old id and uses
   * "iris-dark". "system" can't be an id, because that script replaces it with one of the two iris
   * palettes.
   */
  id: string;
  label: string;
  group: PaletteGroup;
  /**
   * Must agree with the id: light exactly if the id ends in "-light". Dark palettes need no
   * ending, as "darcula" and "dracula" show.
   */
  mode: PaletteMode;
  /** One sentence for the swatch's tooltip. */
  description: string;
  /** Lower-case "#rrggbb" texts. */
  colors: Record<PaletteColorKey, string>;
}

/** The default palette, which also replaces unknown ids. */
export const DEFAULT_THEME_ID = "iris-dark";

/**
 * A constant of its own, so that `paletteById` has a fallback that can't be undefined. The call
 * works above the declaration of `palette`, because function declarations are hoisted, but
 * `paletteColorKeys` is a constant and must stay above this line. The id must equal
 * `DEFAULT_THEME_ID`.
 */
const iris = palette(
  "iris-dark",
  "Iris",
  "Plenara",
  "dark",
  "The Plenara default. Lifted graphite surfaces, a bright iris accent.",
  "#15171d #1e2128 #262a34 #121419 #eef0f4 #aab0bc #727a86 #a39bff #b3acff #15171d #fb8090 #15171d #2c313c",
);

/** Ids of light palettes must end in "-light", because the first-paint script reads the mode from the id. */
export const appPalettes: readonly AppPalette[] = [
  iris,
  palette(
    "iris-light",
    "Iris Light",
    "Plenara",
    "light",
    "Dimmed off pure white, the same deep iris.",
    "#e3e6ec #f1f3f7 #dde1e9 #d7dbe3 #1c2029 #535a66 #939ba8 #5247e2 #473dd0 #ffffff #cc3349 #ffffff #cdd2db",
  ),
  palette(
    "graphite-dark",
    "Graphite & Ember",
    "Marrowby",
    "dark",
    "The Marrowby default. Warm graphite surfaces, a molten ember accent.",
    "#15130f #1e1b15 #232019 #100e0b #f1ece3 #b7af9f #948c7c #fb7a1e #ff9442 #1a1206 #f06a5e #1a0c0a #2f2a20",
  ),
  palette(
    "graphite-light",
    "Ember Light",
    "Marrowby",
    "light",
    "Cool true-neutral grey carrying the same deep ember.",
    "#f3f4f6 #ffffff #e3e6ec #dde2ea #1b212b #4a5161 #646b7a #a8470a #8f3c08 #ffffff #c9372c #ffffff #e2e5ea",
  ),
  palette(
    "brambly-dark",
    "Brambly Dark",
    "Brambly",
    "dark",
    "Calm slate with a vivid cobalt accent.",
    "#1a1f26 #21262e #2a303a #11151a #eff1f3 #bdc3cb #838c97 #3b82f6 #60a5fa #1a1f26 #e25555 #eff1f3 #39414c",
  ),
  palette(
    "brambly-light",
    "Brambly Light",
    "Brambly",
    "light",
    "Light slate with the same cobalt accent.",
    "#ffffff #f5f6f8 #e8eaee #dde0e6 #1a1f26 #3f4651 #6b7280 #2563eb #1d4ed8 #ffffff #dc2626 #ffffff #d1d5db",
  ),
  palette(
    "monokai-dark",
    "Monokai",
    "Classic",
    "dark",
    "A 2006 classic: warm dark grey with magenta.",
    "#272822 #1e1f1c #3e3d32 #141411 #f8f8f2 #cfcfc2 #75715e #f92672 #fd5d9a #272822 #ff6188 #272822 #49483e",
  ),
  palette(
    "monokai-light",
    "Monokai Light",
    "Classic",
    "light",
    "Light surfaces with Monokai's saturated accents.",
    "#fafafa #f0f0f0 #e2e2e2 #d4d4d4 #272822 #3b3a32 #75715e #d6296a #b81e58 #fafafa #c0392b #fafafa #c5c5c5",
  ),
  palette(
    "darcula",
    "Darcula",
    "Classic",
    "dark",
    "JetBrains' signature dark theme.",
    "#2b2b2b #3c3f41 #4b4f51 #1f1f1f #a9b7c6 #bbbbbb #808080 #6897bb #8ab1cf #1f1f1f #cc7832 #2b2b2b #555555",
  ),
  palette(
    "intellij-light",
    "IntelliJ Light",
    "Classic",
    "light",
    "Darcula's light counterpart from JetBrains.",
    "#ffffff #f2f2f2 #e6e6e6 #d6d6d6 #000000 #333333 #808080 #3574f0 #1e5cd6 #ffffff #cc0000 #ffffff #c4c4c4",
  ),
  palette(
    "dracula",
    "Dracula",
    "Modern",
    "dark",
    "A 2013 palette: purple on charcoal.",
    "#282a36 #21222c #44475a #191a21 #f8f8f2 #bfbfbf #6272a4 #bd93f9 #d6bdfd #282a36 #ff5555 #f8f8f2 #44475a",
  ),
  palette(
    "nord-dark",
    "Nord",
    "Modern",
    "dark",
    "An arctic, north-bluish palette.",
    "#2e3440 #3b4252 #434c5e #252a35 #eceff4 #d8dee9 #8590a2 #88c0d0 #a3d4e0 #2e3440 #bf616a #eceff4 #4c566a",
  ),
  palette(
    "nord-light",
    "Nord Light",
    "Modern",
    "light",
    "Nord's Snow Storm — light arctic surfaces.",
    "#eceff4 #e5e9f0 #d8dee9 #c0c8d4 #2e3440 #3b4252 #4c566a #5e81ac #4c6c93 #eceff4 #bf616a #eceff4 #c8ced9",
  ),
  palette(
    "solarized-dark",
    "Solarized Dark",
    "Modern",
    "dark",
    "A precision colour scheme, in its dark variant.",
    "#002b36 #073642 #0a4554 #001f28 #93a1a1 #839496 #586e75 #268bd2 #3aa0e9 #002b36 #dc322f #fdf6e3 #0d4f60",
  ),
  palette(
    "solarized-light",
    "Solarized Light",
    "Modern",
    "light",
    "Solarized's parchment-toned light variant.",
    "#fdf6e3 #eee8d5 #e0d8b9 #d4cba6 #586e75 #657b83 #93a1a1 #268bd2 #1e6ea5 #fdf6e3 #dc322f #fdf6e3 #cdc6a8",
  ),
  palette(
    "gruvbox-dark",
    "Gruvbox Dark",
    "Modern",
    "dark",
    "Retro-warm dark scheme — bold yellow accent.",
    "#282828 #32302f #3c3836 #1d2021 #ebdbb2 #d5c4a1 #928374 #fabd2f #ffd866 #282828 #fb4934 #282828 #504945",
  ),
  palette(
    "gruvbox-light",
    "Gruvbox Light",
    "Modern",
    "light",
    "Gruvbox's parchment-and-ink light variant.",
    "#fbf1c7 #f2e5bc #ebdbb2 #d5c4a1 #3c3836 #504945 #7c6f64 #b57614 #9c640c #fbf1c7 #9d0006 #fbf1c7 #bdae93",
  ),
  palette(
    "srcery",
    "Srcery",
    "Modern",
    "dark",
    "The official Srcery palette: neutral near-black greys, cream text, a molten orange accent.",
    "#1c1b19 #2d2c29 #444444 #121212 #fce8c3 #baa67f #918175 #ff5f00 #ff7a2e #1c1b19 #ef2f27 #fce8c3 #3a3a3a",
  ),
  palette(
    "srcery-slack",
    "Srcery Slack",
    "Modern",
    "dark",
    "Srcery mapped to the Slack custom-theme slots: near-black greys, cream text, and the blue mention-badge accent.",
    "#1c1b19 #2d2c29 #444444 #121212 #fce8c3 #baa67f #918175 #2c78bf #68a8e4 #fce8c3 #ef2f27 #fce8c3 #3a3a3a",
  ),
  palette(
    "one-dark",
    "One Dark",
    "Modern",
    "dark",
    "Atom's One Dark — calm slate with blue accent.",
    "#282c34 #21252b #3a404b #1c1f24 #abb2bf #c8ced3 #5c6370 #61afef #7cc1f5 #282c34 #e06c75 #282c34 #3e4451",
  ),
  palette(
    "one-light",
    "One Light",
    "Modern",
    "light",
    "Atom's One Light — paper-toned light counterpart.",
    "#fafafa #f0f0f0 #e5e5e6 #d3d3d3 #383a42 #494b53 #a0a1a7 #4078f2 #2563eb #fafafa #e45649 #fafafa #c9c9cb",
  ),
  palette(
    "tokyo-night",
    "Tokyo Night",
    "Modern",
    "dark",
    "Downtown Tokyo at night — deep navy + electric blue.",
    "#1a1b26 #1f2335 #292e42 #16161e #c0caf5 #a9b1d6 #565f89 #7aa2f7 #a3bdfa #1a1b26 #f7768e #1a1b26 #3b4261",
  ),
  palette(
    "github-dark",
    "GitHub Dark",
    "Modern",
    "dark",
    "GitHub's default dark theme.",
    "#0d1117 #161b22 #21262d #010409 #c9d1d9 #8b949e #6e7681 #58a6ff #79b8ff #0d1117 #f85149 #0d1117 #30363d",
  ),
  palette(
    "github-light",
    "GitHub Light",
    "Modern",
    "light",
    "GitHub's default light theme.",
    "#ffffff #f6f8fa #eaeef2 #d0d7de #24292f #57606a #6e7781 #0969da #0550ae #ffffff #cf222e #ffffff #d0d7de",
  ),
  palette(
    "high-contrast-dark",
    "High Contrast",
    "Accessible",
    "dark",
    "WCAG-friendly black + white + yellow accent.",
    "#000000 #0a0a0a #1a1a1a #000000 #ffffff #e6e6e6 #bfbfbf #ffd000 #ffe040 #000000 #ff8000 #000000 #ffffff",
  ),
  palette(
    "deuteranopia-safe",
    "Deuteranopia-Safe",
    "Accessible",
    "dark",
    "Okabe–Ito-derived palette — readable for red–green deficiency.",
    "#101418 #1a1f25 #262d35 #0a0d10 #f5f5f5 #cfcfcf #8a8a8a #0072b2 #1e90d6 #f5f5f5 #e69f00 #101418 #3a4250",
  ),
  palette(
    "tritanopia-safe",
    "Tritanopia-Safe",
    "Accessible",
    "dark",
    "Palette tuned for blue–yellow deficiency.",
    "#15101a #20182a #2c2238 #0e0a14 #f5e8ff #d8c5e8 #9e8db0 #cc79a7 #e090bd #15101a #d55e00 #f5e8ff #473858",
  ),
  palette(
    "slack-grey",
    "Slack Grey",
    "Accessible",
    "dark",
    "Dark neutral grey with crisp white text and a colorblind-safe blue accent. The old Slack dark-grey feel.",
    "#26282c #2e3136 #383b41 #1d1f22 #ffffff #d2d5da #9ba0a7 #48a6f0 #6eb9f5 #10131a #e8663d #10131a #3c4046",
  ),
];

/**
 * If two rows had the same id, the later one would win here, while `appPalettes` would still list
 * both.
 */
const byId = new Map(appPalettes.map((entry) => [entry.id, entry]));

/**
 * Sets the display order independently of the table, where the first Classic rows come before the
 * Modern ones.
 */
export const paletteGroupOrder: readonly PaletteGroup[] = [
  "Plenara",
  "Marrowby",
  "Brambly",
  "Modern",
  "Classic",
  "Accessible",
];

/**
 * Takes any value, so data of unknown shape can be checked without a cast. A value that isn't a
 * string is rejected before the lookup, and so is "system", which has no row.
 */
export function isPaletteId(id: unknown): id is string {
  return typeof id === "string" && byId.has(id);
}

/**
 * Null, undefined and ids without a row all give `iris`, so callers needn't handle a missing
 * palette. To tell an unknown id from the default one, use `isPaletteId` first.
 */
export function paletteById(id: string | null | undefined): AppPalette {
  return byId.get(id ?? "") ?? iris;
}

/** Returns the groups in display order, each with its palettes in table order. */
export function paletteGroups(): { group: PaletteGroup; palettes: AppPalette[] }[] {
  // Filtering the table once per group keeps the table order within the group. Groups without
  // palettes are dropped, so no empty heading can appear.
  return paletteGroupOrder
    .map((group) => ({ group, palettes: appPalettes.filter((entry) => entry.group === group) }))
    .filter(({ palettes }) => palettes.length > 0);
}

/** Creates a row of the table. `colorList` has the colours in the order of `paletteColorKeys`. */
function palette(
  id: string,
  label: string,
  group: PaletteGroup,
  mode: PaletteMode,
  description: string,
  colorList: string,
): AppPalette {
  // The colours are matched only by position, so the list must be complete and in order; a colour
  // left out in the middle would shift the ones after it.
  return { id, label, group, mode, description, colors: colorsByKey(paletteColorKeys, colorList) };
}
