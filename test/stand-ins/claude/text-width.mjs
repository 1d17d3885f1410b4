const WIDE =
  /[\u1100-\u115f\u2e80-\u303e\u3041-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe6f\uff00-\uff60\uffe0-\uffe6]|\p{Emoji_Presentation}/u;
const ZERO = /\p{Mark}|\p{Cf}/u;

/**
 * Returns how many columns a text takes up in a terminal.
 *
 * @param {string} text
 */
export function columnsOf(text) {
  let columns = 0;
  for (const character of text) columns += ZERO.test(character) ? 0 : WIDE.test(character) ? 2 : 1;
  return columns;
}

/**
 * Breaks a line between words. Only breaks a word if it is longer than a row.
 *
 * @param {string} line
 * @param {number} width
 * @returns {string[]} at least one row
 */
export function wrap(line, width) {
  const room = Math.max(4, width);
  const rows = [];
  let row = "";
  let used = 0;
  for (const word of line.split(/(?<= )(?=[^ ])/)) {
    const columns = columnsOf(word);
    if (used > 0 && used + columnsOf(word.trimEnd()) > room) {
      rows.push(row);
      row = "";
      used = 0;
    }
    if (columns <= room - used) {
      row += word;
      used += columns;
      continue;
    }
    for (const character of word) {
      const more = columnsOf(character);
      if (used + more > room) {
        rows.push(row);
        row = "";
        used = 0;
      }
      row += character;
      used += more;
    }
  }
  return [...rows, row];
}
