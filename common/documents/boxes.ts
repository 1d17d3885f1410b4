/** Ticked and empty boxes of the font Wingdings, by the numbers of its signs. */
export const WINGDINGS_BOXES: Readonly<Record<string, string>> = {
  FE: "☑",
  FC: "☑",
  FD: "☒",
  FB: "☒",
  A8: "☐",
  "6F": "☐",
  "78": "☒",
  "71": "❑",
  "72": "❒",
};

/** A document may have them in its text, as characters that mean nothing without the font: Word's PDFs do. */
export function readableBoxes(text: string): string {
  return text.replace(/[\uf000-\uf0ff]/g, (sign) => {
    const number = sign.charCodeAt(0) - 0xf000;
    return WINGDINGS_BOXES[number.toString(16).toUpperCase()] ?? sign;
  });
}
