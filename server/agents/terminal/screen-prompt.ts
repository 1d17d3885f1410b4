import { createHash } from "node:crypto";

/** A row of the screen without the box around it. */
export interface ScreenLine {
  text: string;
  /** The column where the text starts. */
  col: number;
  blank: boolean;
  /** Whether the row is a horizontal line. */
  rule: boolean;
  end: number;
}

export interface PromptOption {
  /** Null in a dialog without numbers. */
  n: number | null;
  label: string;
  detail: string;
  /** Whether the user can type an answer of their own. */
  freeText: boolean;
}

/** A question on the agent's screen. */
export interface ScreenPrompt {
  /** Stays the same as long as the question does. */
  id: string;
  kind: "numbered" | "dialog";
  question: string | null;
  /** All rows in the question's box above its options. A "Yes" applies to what they say. */
  subject: string[];
  /** Whether the box is higher than the screen, so that its first rows have scrolled away. */
  isCut: boolean;
  options: PromptOption[];
  /** The option that Enter would choose. */
  cursor: number;
}

const ARROW = "❯";
const RULE = /^[─━═╌┄┈╍┅\-–—]{3,}$/;
const NUMBERED_OPTION = /^(?:❯\s*)?(\d+)\.\s+(\S.*)$/;
const ARROW_CHOICE = /^❯\s+(\S.*)$/;
const FOOTER = /enter to confirm|enter to select|esc to cancel/i;
const FREE_TEXT = /^(?:type something|tell claude what|chat about this)|tell claude what to do/i;

/** If a row ends this close to the widest one, it continues in the next row. */
const WRAP_MARGIN = 12;
const FOOTER_ROWS = 3;
const QUESTION_ROWS = 10;

export function parseScreenLine(row: string): ScreenLine {
  const inner = row
    .replace(/^(\s*)│/, "$1 ")
    .trimEnd()
    .replace(/│$/, "")
    .trimEnd();
  const text = inner.trim();
  return {
    text,
    col: inner.length - inner.trimStart().length,
    blank: text === "",
    rule: RULE.test(text),
    end: inner.length,
  };
}

/** Returns the lowest question on the screen, because that is the one that gets the keys. Null if there is none. */
export function parseScreenPrompt(screen: string): ScreenPrompt | null {
  if (!screen.includes(ARROW)) return null;
  const rows = screen.split("\n");
  const lines = rows.map(parseScreenLine);
  const widestEnd = Math.max(0, ...lines.map((line) => line.end));
  for (let row = lines.length - 1; row >= 0; row -= 1) {
    const text = lines[row]?.text ?? "";
    if (!text.startsWith(ARROW)) continue;
    const prompt = NUMBERED_OPTION.test(text)
      ? parseNumberedMenu(lines, row, widestEnd)
      : parseConfirmDialog(lines, row);
    if (prompt) return withSubject(prompt, rows);
  }
  return null;
}

/** Matches the top edge of a question's box. It starts at the left edge of the screen, unlike everything in the box. */
const BOX_TOP = /^[╭┌]?[─━]{3,}[╮┐]?$/;

function withSubject({ first, ...prompt }: FoundPrompt, rows: readonly string[]): ScreenPrompt {
  const top = rows.slice(0, first).findLastIndex((row) => BOX_TOP.test(row.trimEnd()));
  const subject = withoutMargins(rows.slice(top + 1, first));
  return { ...prompt, id: promptId(prompt, subject), subject, isCut: top === -1 };
}

/** Returns the rows without the box around them and without the empty space on all sides. */
function withoutMargins(rows: readonly string[]): string[] {
  const inner = rows.map((row) => row.replace(/^(\s*)│/, "$1 ").replace(/\s*│?\s*$/, ""));
  const from = inner.findIndex((row) => row !== "");
  if (from === -1) return [];
  const shown = inner.slice(from, inner.findLastIndex((row) => row !== "") + 1);
  const margin = Math.min(...shown.filter(Boolean).map((row) => row.length - row.trimStart().length));
  return shown.map((row) => row.slice(margin));
}

/** A question, and the row of its first option. */
type FoundPrompt = Pick<ScreenPrompt, "kind" | "question" | "options" | "cursor"> & { first: number };

export function parseNumberedMenu(
  lines: readonly ScreenLine[],
  arrowIndex: number,
  widestEnd: number,
): FoundPrompt | null {
  const arrow = lines[arrowIndex];
  const chosen = arrow && numberOf(arrow);
  if (!arrow || !chosen) return null;
  const column = numberColumn(arrow);
  /** Returns the number of a row. Null if the row doesn't belong to this menu. */
  const countsAs = (line: ScreenLine): number | null => {
    const isOption = line === arrow || !line.text.startsWith(ARROW);
    return isOption && numberColumn(line) === column ? numberOf(line) : null;
  };

  let top = arrowIndex;
  for (let row = arrowIndex - 1, awaited = chosen - 1; awaited >= 1; row -= 1) {
    const line = lines[row];
    if (!line || line.blank) return null;
    const number = countsAs(line);
    if (number === awaited) {
      top = row;
      awaited -= 1;
    } else if (number !== null || (!line.rule && line.col <= column)) return null;
  }

  const above = lines.slice(0, top).findLast((line) => !line.blank);
  if (above?.rule) return null;

  const options = menuOptions(lines.slice(top), column, countsAs, widestEnd - WRAP_MARGIN);
  const cursor = options.findIndex((option) => option.n === chosen);
  if (options.length < 2 || cursor === -1) return null;
  return { kind: "numbered", question: above?.text ?? null, options, cursor, first: top };
}

function menuOptions(
  lines: readonly ScreenLine[],
  column: number,
  countsAs: (line: ScreenLine) => number | null,
  margin: number,
): PromptOption[] {
  const options: PromptOption[] = [];
  let isWrapped = false;
  for (const line of lines) {
    if (line.blank) break;
    if (line.rule) {
      isWrapped = false;
      continue;
    }
    const number = countsAs(line);
    const last = options.at(-1);
    if (number === options.length + 1) {
      const label = NUMBERED_OPTION.exec(line.text)?.[2] ?? "";
      options.push({ n: number, label, detail: "", freeText: false });
      isWrapped = line.end >= margin;
    } else if (number !== null || line.col <= column || !last) break;
    else {
      if (isWrapped && !last.detail) last.label += ` ${line.text}`;
      else last.detail = `${last.detail} ${line.text}`.trim();
      isWrapped &&= line.end >= margin;
    }
  }
  return options.map((option) => ({ ...option, freeText: FREE_TEXT.test(option.label) }));
}

function numberOf(line: ScreenLine): number | null {
  const number = NUMBERED_OPTION.exec(line.text)?.[1];
  return number === undefined ? null : Number(number);
}

function numberColumn(line: ScreenLine): number {
  return line.col + line.text.search(/\d/);
}

export function parseConfirmDialog(lines: readonly ScreenLine[], arrowIndex: number): FoundPrompt | null {
  const arrow = lines[arrowIndex];
  const chosen = arrow && ARROW_CHOICE.exec(arrow.text)?.[1];
  if (!arrow || !chosen || NUMBERED_OPTION.test(arrow.text)) return null;
  const column = arrow.col + arrow.text.length - chosen.length;
  const isChoice = (line: ScreenLine | undefined) =>
    line !== undefined && !line.blank && !line.rule && line.col === column && !FOOTER.test(line.text);

  let first = arrowIndex;
  while (isChoice(lines[first - 1])) first -= 1;
  let last = arrowIndex;
  while (isChoice(lines[last + 1])) last += 1;
  const hasFooter = lines.slice(last + 1, last + 1 + FOOTER_ROWS).some((line) => FOOTER.test(line.text));
  if (first === last || !hasFooter) return null;

  const options = lines.slice(first, last + 1).map((line): PromptOption => {
    const label = line === arrow ? chosen : line.text;
    return { n: null, label, detail: "", freeText: FREE_TEXT.test(label) };
  });
  const above = lines.slice(Math.max(0, first - QUESTION_ROWS), first);
  const question = above.findLast((line) => line.text.includes("?"))?.text ?? null;
  return { kind: "dialog", question, options, cursor: arrowIndex - first, first };
}

/**
 * Returns the id of a question. It differs if the subject differs, even if the answers are the same. It doesn't depend
 * on the terminal's width.
 */
function promptId({ kind, options }: Omit<FoundPrompt, "first">, subject: readonly string[]): string {
  const words = [kind, subject.join(""), ...options.map((option) => option.label)];
  const text = words.map((word) => word.replace(/\s+/g, "")).join("\n");
  return createHash("sha1").update(text).digest("hex").slice(0, 16);
}
