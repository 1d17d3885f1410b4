const ESCAPES: Partial<Record<string, string>> = { "\n": "\\n", "\t": "\\t", "\r": "\\r" };

/** Repairs JSON as agents write it: with unescaped quotes and line breaks inside strings, and with extra commas. */
export function repairLenientJson(text: string): string {
  let repaired = "";
  let isInText = false;
  let isEscaped = false;
  for (let index = 0; index < text.length; index++) {
    const char = text.charAt(index);
    if (!isInText) {
      if (char === "," && /[}\]]/.test(nextSolid(text, index))) continue;
      isInText = char === '"';
      repaired += char;
    } else if (isEscaped || char === "\\") {
      isEscaped = !isEscaped;
      repaired += char;
    } else if (char === '"') {
      isInText = !/^[,:}\]]?$/.test(nextSolid(text, index));
      repaired += isInText ? '\\"' : char;
    } else repaired += char < " " ? escapeControl(char) : char;
  }
  return repaired;
}

/** Returns the next character that isn't white space. Empty at the end. */
function nextSolid(text: string, index: number): string {
  let next = index + 1;
  while (next < text.length && /\s/.test(text.charAt(next))) next++;
  return text.charAt(next);
}

function escapeControl(char: string): string {
  return ESCAPES[char] ?? `\\u${char.charCodeAt(0).toString(16).padStart(4, "0")}`;
}
