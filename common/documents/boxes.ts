/** Fonts whose letters are signs, by their numbers: boxes and ticks, arrows, and what says how a number is meant. */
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
 * Signs as every font has them. Word moves their numbers to where no other font has letters; what stands there means
 * nothing without its font, which a PDF doesn't name.
 */
export function readableBoxes(text: string, font = ""): string {
  const own = SIGNS[font.toLowerCase()];
  return text.replace(own ? /[!-\xff\uf000-\uf0ff]/g : /[\uf000-\uf0ff]/g, (sign) => {
    const number = (sign.charCodeAt(0) & 0xff).toString(16).toUpperCase();
    return (own ?? SIGNS.wingdings)?.[number] ?? (own && sign > "\uf000" ? "" : sign);
  });
}
