/** What the codes of symbol fonts mean: boxes and ticks, arrows, and mathematical signs. */
const SIGNS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  wingdings: {
    FE: "☑",
    FC: "☑",
    FD: "☒",
    FB: "☒",
    "78": "☒",
    A8: "☐",
    "6F": "☐",
    "71": "❑",
    "72": "❒",
    E0: "→",
  },
  "wingdings 2": { "52": "☑", "50": "☑", "54": "☒", "53": "☒", "4F": "☒", A3: "☐" },
  webdings: { "61": "☑", "72": "☒", "63": "☐" },
  symbol: { A3: "≤", B3: "≥", B1: "±", B4: "×", B9: "≠", BB: "≈", "2D": "−", B0: "°", B7: "•" },
};

/**
 * Replaces the characters of symbol fonts with ordinary ones. Word stores them in a private range of Unicode, where
 * they mean nothing without their font. A PDF doesn't name the font, so assume Wingdings.
 */
export function replaceSymbolCharacters(text: string, font = ""): string {
  const own = SIGNS[font.toLowerCase()];
  return text.replace(own ? /[!-\xff\uf000-\uf0ff]/g : /[\uf000-\uf0ff]/g, (sign) => {
    const number = (sign.charCodeAt(0) & 0xff).toString(16).toUpperCase();
    return (own ?? SIGNS.wingdings)?.[number] ?? (own && sign > "\uf000" ? "" : sign);
  });
}
