import { replaceSymbolCharacters } from "./boxes.js";
import { elementAt, readElements, valueIn, type WordElement } from "./word-elements.js";

/**
 * Higher numbers aren't converted to letters or Roman numerals. No contract has so many entries, but a malicious file
 * could name any number.
 */
const HIGHEST = 780;
const LONGEST_LABEL = 40;
const MAX_LEVELS = 9;
/** Boxes to tick. All other bullets are left out, because they mean nothing. */
const BOX = /[☐-☒❏-❒]/;

const ROMAN = Object.entries({ c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 });

function roman(count: number): string {
  const [sign = "", value = 1] = ROMAN.find(([, each]) => each <= count) ?? [];
  return count > 0 ? sign + roman(count - value) : "";
}

const letter = (count: number) => String.fromCharCode(97 + ((count - 1) % 26)).repeat(Math.ceil(count / 26));

const FORMATS: Readonly<Record<string, (count: number) => string>> = {
  lowerRoman: roman,
  upperRoman: (count) => roman(count).toUpperCase(),
  lowerLetter: letter,
  upperLetter: (count) => letter(count).toUpperCase(),
  decimalZero: (count) => `${count}`.padStart(2, "0"),
};
/**
 * The only format that stays as it is on a level with legal numbering. All others become plain numbers there, so
 * "Article I" contains "Section 1.01".
 */
const LEGAL_FORMAT = "decimalZero";

interface Level {
  format: string;
  text: string;
  start: number;
  font: string | undefined;
  isLegal: boolean;
  /**
   * An entry on any of the first `restart` levels makes this level's numbers start over. Usually these are all levels
   * above it.
   */
  restart: number;
}

interface List {
  levels: Level[];
  /** The last number on each level. Lists of the same kind share it, because they continue each other's numbers. */
  counts: (number | undefined)[];
  starts: [number, number][];
}

/**
 * Reads `word/numbering.xml` and returns a function for the label of a list's next paragraph, such as "§ 3", "2.1",
 * "(a)" or a ticked box. The document's text doesn't contain these labels, but contracts refer to them.
 */
export function paragraphNumbers(xml: string | undefined): (listId: string, level: number) => string {
  const elements = elementAt(readElements(xml), "numbering")?.children ?? [];
  const kindsOfStyles = new Map(elements.map((each) => [valueIn(elementAt(each, "stylelink")), each]));
  const kinds = new Map<string | undefined, Pick<List, "levels" | "counts">>();
  const lists = new Map<string | undefined, List>();
  for (const element of elements) {
    if (element.name === "abstractnum") {
      const style = valueIn(elementAt(element, "numstylelink"));
      const { children = [] } = (style === undefined ? element : kindsOfStyles.get(style)) ?? {};
      const levels = children.filter(({ name }) => name === "lvl").slice(0, MAX_LEVELS);
      kinds.set(valueIn(element, "abstractnumid"), { levels: levels.map(levelOf), counts: [] });
    } else if (element.name === "num") {
      const { levels = [], counts = [] } = kinds.get(valueIn(elementAt(element, "abstractnumid"))) ?? {};
      const list: List = { levels: [...levels], counts, starts: [] };
      for (const own of element.children) {
        const [at, level] = [Number(valueIn(own, "ilvl")), elementAt(own, "lvl")];
        const start = valueIn(elementAt(own, "startoverride"));
        if (level && levels[at]) list.levels[at] = levelOf(level, at);
        if (start !== undefined) list.starts.push([at, Number(start)]);
      }
      lists.set(valueIn(element, "numid"), list);
    }
  }

  return (listId, level) => {
    const { levels = [], counts = [], starts = [] } = lists.get(listId) ?? {};
    const own = levels[level];
    if (!own) return "";
    if (own.format === "bullet") {
      const sign = replaceSymbolCharacters(own.text, own.font);
      return BOX.test(sign) ? `${sign} ` : "";
    }
    for (const [at, start] of starts.splice(0)) if (levels[at]) counts[at] = start - 1;
    const countAt = (at: number) => counts[at] ?? levels[at]?.start ?? 1;
    counts[level] = counts[level] === undefined ? own.start : counts[level] + 1;
    for (const [at, { restart }] of levels.entries())
      if (at > level && restart > level) counts[at] = undefined;
    const label = own.text.replace(/%(\d)/g, (_, digit: string) => {
      const count = countAt(Number(digit) - 1);
      const name = levels[Number(digit) - 1]?.format ?? "";
      const format = own.isLegal && name !== LEGAL_FORMAT ? undefined : FORMATS[name];
      return format && count > 0 && count <= HIGHEST ? format(count) : `${count}`;
    });
    return label && `${label} `;
  };
}

const levelOf = (element: WordElement, at: number): Level => ({
  format: valueIn(elementAt(element, "numfmt")) ?? "",
  text: (valueIn(elementAt(element, "lvltext")) ?? "").slice(0, LONGEST_LABEL),
  start: Number(valueIn(elementAt(element, "start")) ?? 1),
  font: valueIn(elementAt(element, "rpr", "rfonts"), "ascii"),
  isLegal: elementAt(element, "islgl") !== undefined,
  restart: Number(valueIn(elementAt(element, "lvlrestart")) ?? at),
});
