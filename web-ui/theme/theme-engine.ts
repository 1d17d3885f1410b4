import { type Appearance, uiScaleFactors } from "./appearance.js";
import { paletteCssVariables, textCssVariables } from "./palette-variables.js";
import { DEFAULT_THEME_ID, isPaletteId, paletteById } from "./palettes.js";

/** The media query for the system's dark mode. Null if `matchMedia` doesn't exist. */
export function systemScheme(): MediaQueryList | null {
  return globalThis.matchMedia?.("(prefers-color-scheme: dark)") ?? null;
}

/** Returns the id of the palette to show. "system" always means one of the two Iris palettes. */
export function resolveThemeId(themeId: string): string {
  if (themeId === "system") return systemScheme()?.matches ? "iris-dark" : "iris-light";
  return isPaletteId(themeId) ? themeId : DEFAULT_THEME_ID;
}

/** Sets a palette's variables on the root element, where all styles read them. */
export function applyTheme(id: string): void {
  if (typeof document === "undefined") return;
  const palette = paletteById(id);
  const root = document.documentElement;
  const variables = { ...paletteCssVariables(palette), ...textCssVariables(palette) };
  for (const [name, value] of Object.entries(variables)) root.style.setProperty(name, value);
  root.classList.toggle("dark", palette.mode === "dark");
  root.classList.toggle("light", palette.mode === "light");
  root.dataset.theme = palette.id;
  root.style.colorScheme = palette.mode;
  // Remove the background that the first-paint script has set, because the style sheet now sets it.
  root.style.removeProperty("background-color");
}

export function applyAppearance(appearance: Appearance): void {
  if (typeof document === "undefined") return;
  const root = document.documentElement;
  applyTheme(resolveThemeId(appearance.themeId));
  if (appearance.cvdMode && appearance.cvdMode !== "none") root.dataset.cvd = appearance.cvdMode;
  else delete root.dataset.cvd;
  if (appearance.highContrast) root.dataset.highContrast = "true";
  else delete root.dataset.highContrast;
  root.style.setProperty("--ui-scale", String(uiScaleFactors[appearance.uiScale] ?? 1));
}
