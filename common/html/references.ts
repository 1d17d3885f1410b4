import { characterEntities } from "character-entities";

/** A name counts only with its semicolon: "?a=1&copy=2" is an address. */
const REFERENCE = /&(?:#x([0-9a-f]{1,8})|#(\d{1,8})|([a-z][a-z0-9]{1,31}));/gi;

/** A text of HTML with the characters that it names: "Gr&uuml;&szlig;e" is "Grüße". */
export function decodeReferences(text: string): string {
  return text.replace(REFERENCE, (reference, hexadecimal?: string, decimal?: string, name?: string) => {
    if (name === undefined) return readable(numberedCharacter(hexadecimal, decimal) ?? "\ufffd");
    return Object.hasOwn(characterEntities, name) ? (characterEntities[name] ?? reference) : reference;
  });
}

/** What the numbers from 128 on mean in HTML, where Unicode has control characters. Mail programs write "&#150;". */
const FROM_128 = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";

function readable(character: string): string {
  return FROM_128[character.charCodeAt(0) - 128] ?? character;
}

/** What a reference by number stands for; null where there is no such character. */
export function numberedCharacter(hexadecimal?: string, decimal?: string): string | null {
  const code = hexadecimal ? Number.parseInt(hexadecimal, 16) : Number(decimal);
  const isCharacter = code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff);
  return isCharacter ? String.fromCodePoint(code) : null;
}
