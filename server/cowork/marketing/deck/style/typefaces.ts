/*
 * Maps the name of a type pairing to its fonts, in two forms that a page needs together. One is
 * the address of a Google Fonts style sheet that loads the families in the listed weights, the
 * other the CSS font stacks that refer to them. Both read the same table, so a page must use the
 * same pairing for both.
 */
import type { PresentationDna } from "../../../../../common/cowork/plans/presentation.js";

interface Pairing {
  display: string;
  body: string;
  mono: string;
  /** The weights to load, by family. */
  weights: Readonly<Record<string, string>>;
}

/**
 * The keys of `weights` must be spelled exactly like the three family names. Otherwise the font
 * isn't requested and the page shows the fallback. A family with two roles, like Chivo, is listed
 * once with the weights of both.
 */
const PAIRINGS: Record<PresentationDna["typePairing"], Pairing> = {
  "editorial-serif": {
    display: "Playfair Display",
    body: "Inter",
    mono: "JetBrains Mono",
    weights: { "Playfair Display": "wght@600;800", Inter: "wght@400;600", "JetBrains Mono": "wght@500" },
  },
  "condensed-bold": {
    display: "Saira Condensed",
    body: "Figtree",
    mono: "Space Mono",
    weights: { "Saira Condensed": "wght@700;900", Figtree: "wght@400;600", "Space Mono": "wght@400;700" },
  },
  "modern-grotesk": {
    display: "Space Grotesk",
    body: "Inter",
    mono: "IBM Plex Mono",
    weights: { "Space Grotesk": "wght@500;700", Inter: "wght@400;600", "IBM Plex Mono": "wght@500" },
  },
  "warm-serif": {
    display: "Fraunces",
    body: "Sora",
    mono: "IBM Plex Mono",
    weights: {
      Fraunces: "opsz,wght@9..144,500;9..144,700",
      Sora: "wght@400;600",
      "IBM Plex Mono": "wght@500",
    },
  },
  geometric: {
    display: "Sora",
    body: "Work Sans",
    mono: "Space Mono",
    weights: { Sora: "wght@600;800", "Work Sans": "wght@400;600", "Space Mono": "wght@400" },
  },
  "elegant-contrast": {
    display: "Cormorant Garamond",
    body: "Manrope",
    mono: "JetBrains Mono",
    weights: { "Cormorant Garamond": "wght@600;700", Manrope: "wght@400;600", "JetBrains Mono": "wght@500" },
  },
  "tech-mono": {
    display: "Chivo",
    body: "Chivo",
    mono: "Space Mono",
    weights: { Chivo: "wght@400;700;900", "Space Mono": "wght@400;700" },
  },
  humanist: {
    display: "Bricolage Grotesque",
    body: "Inter",
    mono: "Space Mono",
    weights: { "Bricolage Grotesque": "wght@600;800", Inter: "wght@400;600", "Space Mono": "wght@400" },
  },
};

export const FONT_HOSTS = { styles: "https://fonts.googleapis.com", files: "https://fonts.gstatic.com" };

/** Returns the address from which a page loads its typefaces. */
export function typefaceStylesheet(pairing: PresentationDna["typePairing"]): string {
  // For example, `Playfair Display` becomes `family=Playfair+Display:wght@600;800`.
  const families = Object.entries(PAIRINGS[pairing].weights).map(
    ([family, axes]) => `family=${family.replaceAll(" ", "+")}:${axes}`,
  );
  // With `display=swap`, text appears in a fallback font until the web font has arrived, instead
  // of staying invisible.
  return `${FONT_HOSTS.styles}/css2?${[...families, "display=swap"].join("&")}`;
}

/** Returns the typefaces by the names of the page's CSS variables. */
export function pageTypefaces(pairing: PresentationDna["typePairing"]): Record<string, string> {
  const { display, body, mono } = PAIRINGS[pairing];
  // The quotes keep family names with spaces intact. The generic families at the end apply if the
  // web font can't be loaded.
  return {
    "f-display": `"${display}",Georgia,serif`,
    "f-body": `"${body}",system-ui,sans-serif`,
    "f-mono": `"${mono}",ui-monospace,monospace`,
  };
}
