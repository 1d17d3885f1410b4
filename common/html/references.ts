import { characterEntities } from "character-entities";

/** The semicolon is required, because an address such as "?a=1&copy=2" contains no reference. */
const REFERENCE = /&(?:#x([0-9a-f]{1,8})|#(\d{1,8})|([a-z][a-z0-9]{1,31}));/gi;

/** Replaces character references in HTML: "Gr&uuml;&szlig;e" becomes "Grüße". */
export function decodeReferences(text: string): string {
  return text.replace(REFERENCE, (reference, hexadecimal?: string, decimal?: string, name?: string) => {
    if (name === undefined) return readable(numberedCharacter(hexadecimal, decimal) ?? "\ufffd");
    return Object.hasOwn(characterEntities, name) ? (characterEntities[name] ?? reference) : reference;
  });
}

/**
 * What the numbers from 128 on mean in HTML. In Unicode they are control characters, but mail programs write "&#150;"
 * for a dash.
 */
const FROM_128 = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";

function readable(character: string): string {
  return FROM_128[character.charCodeAt(0) - 128] ?? character;
}

/** Returns the character with this number. Null if there is none. */
export function numberedCharacter(hexadecimal?: string, decimal?: string): string | null {
  const code = hexadecimal ? Number.parseInt(hexadecimal, 16) : Number(decimal);
  const isCharacter = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
  return isCharacter ? String.fromCodePoint(code) : null;
}
