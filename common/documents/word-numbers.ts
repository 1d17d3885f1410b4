import { readableBoxes } from "./boxes.js";
import { elementAt, readElements, valueIn, type WordElement } from "./word-elements.js";

/** No contract has more entries, and a file can name any number. */
const HIGHEST = 780;
const LONGEST_LABEL = 40;
/** Of the signs in front of a list, only those that say something. */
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
};

interface Level {
  format: string;
  text: string;
  start: number;
  font: string | undefined;
}

interface Kind {
  levels: Level[];
  /** How far each level has come: lists of one kind go on with each other's numbers. */
  counts: number[];
}

/**
 * Gives what Word writes in front of the next paragraph of a list, from `word/numbering.xml`: "§ 3", "2.1", "(a)", or a
 * ticked box. No text of the document has it, and contracts refer to it.
 */
export function paragraphNumbers(xml: string | undefined): (listId: string, level: number) => string {
  const kinds = new Map<string | undefined, Kind>();
  const lists = new Map<string | undefined, { kind: Kind | undefined; starts: [number, number][] }>();
  for (const element of elementAt(readElements(xml), "numbering")?.children ?? []) {
    if (element.name === "abstractnum") {
      const levels = element.children.filter(({ name }) => name === "lvl").map(levelOf);
      kinds.set(valueIn(element, "abstractnumid"), { levels, counts: [] });
    } else if (element.name === "num") {
      const starts = element.children.flatMap((own): [number, number][] => {
        const start = valueIn(elementAt(own, "startoverride"));
        return start === undefined ? [] : [[Number(valueIn(own, "ilvl")), Number(start)]];
      });
      const kind = kinds.get(valueIn(elementAt(element, "abstractnumid")));
      lists.set(valueIn(element, "numid"), { kind, starts });
    }
  }

  return (listId, level) => {
    const { kind, starts = [] } = lists.get(listId) ?? {};
    const own = kind?.levels[level];
    if (!kind || !own) return "";
    if (own.format === "bullet") {
      const sign = readableBoxes(own.text, own.font);
      return BOX.test(sign) ? `${sign} ` : "";
    }
    const { levels, counts } = kind;
    for (const [at, start] of starts.splice(0)) if (levels[at]) counts[at] = start - 1;
    const countAt = (at: number) => counts[at] ?? levels[at]?.start ?? 1;
    counts[level] = counts[level] === undefined ? own.start : counts[level] + 1;
    counts.length = level + 1;
    const label = own.text.replace(/%(\d)/g, (_, place: string) => {
      const count = countAt(Number(place) - 1);
      const format = FORMATS[levels[Number(place) - 1]?.format ?? ""];
      return format && count > 0 && count <= HIGHEST ? format(count) : `${count}`;
    });
    return label && `${label} `;
  };
}

const levelOf = (element: WordElement): Level => ({
  format: valueIn(elementAt(element, "numfmt")) ?? "",
  text: (valueIn(elementAt(element, "lvltext")) ?? "").slice(0, LONGEST_LABEL),
  start: Number(valueIn(elementAt(element, "start")) ?? 1),
  font: valueIn(elementAt(element, "rpr", "rfonts"), "ascii"),
});
