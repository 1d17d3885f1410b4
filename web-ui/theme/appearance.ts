import { pageStorage } from "../kit/page-storage.js";
import { DEFAULT_THEME_ID, isPaletteId } from "./palettes.js";

export const cvdModes = ["none", "protanopia", "deuteranopia", "tritanopia", "achromatopsia"] as const;
export type CvdMode = (typeof cvdModes)[number];

export const uiScales = ["sm", "md", "lg", "xl"] as const;
export type UiScale = (typeof uiScales)[number];

export const uiScaleFactors: Record<UiScale, number> = { sm: 0.92, md: 1, lg: 1.08, xl: 1.18 };

/** How the page looks on this machine. */
export interface Appearance {
  /** A palette's id, or "system". */
  themeId: string;
  cvdMode: CvdMode;
  highContrast: boolean;
  uiScale: UiScale;
}

export const defaultAppearance: Appearance = {
  themeId: DEFAULT_THEME_ID,
  cvdMode: "none",
  highContrast: false,
  uiScale: "md",
};

export const APPEARANCE_KEY = "voxbury-appearance";
/** The key of an earlier version. It is read only if `APPEARANCE_KEY` has no value. */
export const LEGACY_THEME_KEY = "voxbury-theme";

/** Returns the stored appearance. An invalid field gets its default. Never throws. */
export function loadAppearance(storage: Pick<Storage, "getItem"> | null = pageStorage()): Appearance {
  try {
    const text = storage?.getItem(APPEARANCE_KEY);
    if (text) return appearanceFrom(JSON.parse(text));
    const legacy = storage?.getItem(LEGACY_THEME_KEY);
    return legacy ? { ...defaultAppearance, themeId: legacyThemeId(legacy) } : defaultAppearance;
  } catch {
    return defaultAppearance;
  }
}

function appearanceFrom(stored: unknown): Appearance {
  if (typeof stored !== "object" || stored === null) return defaultAppearance;
  const fields = new Map<string, unknown>(Object.entries(stored));
  const themeId = fields.get("themeId");
  return {
    themeId: themeId === "system" || isPaletteId(themeId) ? themeId : DEFAULT_THEME_ID,
    cvdMode: cvdModes.find((mode) => mode === fields.get("cvdMode")) ?? "none",
    highContrast: Boolean(fields.get("highContrast")),
    uiScale: uiScales.find((scale) => scale === fields.get("uiScale")) ?? "md",
  };
}

function legacyThemeId(value: string): string {
  if (value === "system") return value;
  return value === "light" ? "iris-light" : "iris-dark";
}
