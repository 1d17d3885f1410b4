import type { Terminal } from "@xterm/headless";

/** The colours that the page uses for terminals. */
const FOREGROUND = "d4d4d4";
const BACKGROUND = "0a0a0a";
const CURSOR = "58a6ff";
const BASIC =
  "2e3436 cc0000 4e9a06 c4a000 3465a4 75507b 06989a d3d7cf 555753 ef2929 8ae234 fce94f 729fcf ad7fa8 34e2e2 eeeeec";

/** The levels that red, green and blue can have in the colours 16 to 231. */
const CUBE_LEVELS = [0, 95, 135, 175, 215, 255];

/**
 * Answers programs that ask for colours to find out whether the terminal is dark or light. The emulator can't answer
 * that itself, because it doesn't draw the screen here.
 */
export function answerColorQueries(terminal: Terminal, reply: (text: string) => void): void {
  const special = [FOREGROUND, BACKGROUND, CURSOR];
  special.forEach((_, first) => {
    // A single query may ask for this colour and for those after it.
    terminal.parser.registerOscHandler(10 + first, (data) => {
      data.split(";").forEach((slot, at) => {
        const color = special[first + at];
        if (slot === "?" && color) reply(answer(`${10 + first + at}`, color));
      });
      return false;
    });
  });
  terminal.parser.registerOscHandler(4, (data) => {
    const slots = data.split(";");
    for (let at = 0; at + 1 < slots.length; at += 2) {
      const index = Number(slots[at]);
      if (slots[at + 1] === "?" && Number.isInteger(index) && index >= 0 && index < 256) {
        reply(answer(`4;${index}`, indexedColor(index)));
      }
    }
    return false;
  });
}

/** Returns the answer to a query, with four digits for each part of the colour, as in other terminals. */
function answer(question: string, color: string): string {
  const parts = [0, 2, 4].map((at) => color.slice(at, at + 2).repeat(2));
  return `\x1b]${question};rgb:${parts.join("/")}\x1b\\`;
}

function indexedColor(index: number): string {
  if (index < 16) return BASIC.slice(index * 7, index * 7 + 6);
  const cell = index - 16;
  const levels =
    index < 232
      ? [Math.floor(cell / 36), Math.floor(cell / 6) % 6, cell % 6].map((step) => CUBE_LEVELS[step] ?? 0)
      : Array.from({ length: 3 }, () => 8 + (index - 232) * 10);
  return levels.map((level) => level.toString(16).padStart(2, "0")).join("");
}
