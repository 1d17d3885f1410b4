import {
  AlignmentType,
  BorderStyle,
  Document,
  ExternalHyperlink,
  HeadingLevel,
  type IParagraphOptions,
  LevelFormat,
  Packer,
  Paragraph,
  type ParagraphChild,
  Table,
  TableCell,
  TableRow,
  TextRun,
  WidthType,
} from "docx";
import type { Html, List, PhrasingContent, RootContent, Table as TableText } from "mdast";
import { toString as plainText } from "mdast-util-to-string";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import { unified } from "unified";
import { markdownBreaks } from "../../../common/html/markdown-breaks.js";

export interface WordText {
  title: string;
  /** In Markdown. */
  body?: string;
  description?: string;
  /** Without this, the file names no author. */
  author?: string;
}

const HEADINGS = [
  HeadingLevel.HEADING_1,
  HeadingLevel.HEADING_2,
  HeadingLevel.HEADING_3,
  HeadingLevel.HEADING_4,
  HeadingLevel.HEADING_5,
  HeadingLevel.HEADING_6,
];
const NUMBERED = "numbered";
/** The indent of each level of a list, in twentieths of a point. */
const INDENT = 425;
const LEVELS = 9;
const CELL_MARGINS = { top: 60, bottom: 60, left: 100, right: 100 };
const LINE = { style: BorderStyle.SINGLE, size: 4, color: "BFBFBF" };
const GRID = {
  top: LINE,
  bottom: LINE,
  left: LINE,
  right: LINE,
  insideHorizontal: LINE,
  insideVertical: LINE,
};

const markdown = unified().use(remarkParse).use(remarkGfm, { singleTilde: false }).use(markdownBreaks);

/** Creates a Word file. Takes the text as JSON and returns the file as base64. Blocks the thread until it is done. */
export async function packWordSync(bytes: Uint8Array): Promise<string> {
  const {
    title,
    body = "",
    description,
    author = "",
  }: WordText = JSON.parse(Buffer.from(bytes).toString("utf8"));
  const text = markdown.parse(body);
  markdown.runSync(text);
  const blocks = text.children;
  const [first] = blocks;
  // Don't add the title if the text already starts with it.
  const hasTitle = first?.type === "heading" && first.depth === 1 && plainText(first).trim() === title.trim();
  const writer = new WordWriter();
  const children = [
    ...(hasTitle ? [] : [new Paragraph({ ...textOf(plain(title)), heading: HeadingLevel.HEADING_1 })]),
    ...blocks.flatMap((block) => writer.write(block)),
    ...(description ? [new Paragraph(textOf(plain(description)))] : []),
  ];
  const levels = Array.from({ length: LEVELS }, (_, level) => ({
    level,
    format: LevelFormat.DECIMAL,
    text: `%${level + 1}.`,
    alignment: AlignmentType.START,
    style: { paragraph: { indent: { left: INDENT * (level + 1), hanging: INDENT } } },
  }));
  const document = new Document({
    title,
    creator: author,
    lastModifiedBy: author,
    styles: {
      default: { document: { run: { font: "Calibri", size: 22 }, paragraph: { spacing: { after: 120 } } } },
    },
    numbering: {
      config: [...writer.starts].map((start) => ({
        reference: numberedFrom(start),
        levels: levels.map((level) => ({ ...level, start })),
      })),
    },
    sections: [{ children }],
  });
  return Packer.toBase64String(document);
}

type Look = Pick<IParagraphOptions, "bullet" | "numbering" | "indent">;

class WordWriter {
  /**
   * How many numbered lists there are so far, which tells them apart in the file. A list that continues the numbers of
   * an earlier list isn't counted.
   */
  private lists = 0;
  private readonly last = new Map<number, { reference: string; instance: number; next: number }>();
  /** The numbers that lists start with. The document needs a numbering for each of them. */
  readonly starts = new Set([1]);

  write(block: RootContent, level = 0, look: Look = {}): (Paragraph | Table)[] {
    switch (block.type) {
      case "heading":
        return [new Paragraph({ ...textOf(block.children), heading: HEADINGS[block.depth - 1] })];
      case "paragraph":
        return [new Paragraph({ ...look, ...textOf(block.children) })];
      case "list":
        return this.list(block, level);
      case "table":
        return [tableOf(block), new Paragraph({})];
      case "blockquote":
        return block.children.flatMap((child) =>
          this.write(child, level + 1, { indent: { left: INDENT * (level + 1) } }),
        );
      case "code":
        return [new Paragraph({ ...look, children: linesOf(block.value, { font: "Consolas" }) })];
      case "thematicBreak":
        return [new Paragraph({ border: { bottom: LINE } })];
      case "html":
        // Show it as text, because the author may have meant it literally.
        return isNote(block) ? [] : [new Paragraph({ ...look, children: linesOf(block.value) })];
      default: {
        const text = plainText(block);
        return text ? [new Paragraph({ ...look, children: linesOf(text) })] : [];
      }
    }
  }

  private list({ ordered, children, start }: List, level: number): (Paragraph | Table)[] {
    const depth = Math.min(level, LEVELS - 1);
    const entry: Look = ordered
      ? { numbering: { level: depth, ...this.numberingOf(start ?? 1, children.length, depth) } }
      : { bullet: { level: depth } };
    return children.flatMap((item) =>
      item.children.flatMap((block, at) =>
        this.write(block, level + 1, at === 0 ? entry : { indent: { left: INDENT * (depth + 1) } }),
      ),
    );
  }

  private numberingOf(start: number, count: number, depth: number) {
    const before = this.last.get(depth);
    const goesOn = before !== undefined && start > 1 && start === before.next;
    if (!goesOn) this.lists += 1;
    this.starts.add(start);
    const { reference, instance } = goesOn
      ? before
      : { reference: numberedFrom(start), instance: this.lists };
    this.last.set(depth, { reference, instance, next: start + count });
    return { reference, instance };
  }
}

const numberedFrom = (start: number) => (start === 1 ? NUMBERED : `${NUMBERED} ${start}`);

interface RunLook {
  bold?: true;
  italics?: true;
  strike?: true;
  font?: string;
  style?: string;
  rightToLeft?: boolean;
}

const plain = (value: string): PhrasingContent[] => [{ type: "text", value }];

/**
 * Returns the text and the direction of a paragraph. It runs from right to left if its first letter is Hebrew or
 * Arabic.
 */
function textOf(
  contents: PhrasingContent[],
  look: RunLook = {},
): Pick<IParagraphOptions, "bidirectional" | "children"> {
  const isFromRight = /^\P{L}*[\p{Script=Hebrew}\p{Script=Arabic}]/u.test(plainText(contents));
  if (!isFromRight) return { children: runsOf(contents, look) };
  return { bidirectional: true, children: runsOf(contents, { ...look, rightToLeft: true }) };
}

function runsOf(contents: readonly PhrasingContent[], look: RunLook = {}): ParagraphChild[] {
  return contents.flatMap((content): ParagraphChild[] => {
    switch (content.type) {
      case "strong":
        return runsOf(content.children, { ...look, bold: true });
      case "emphasis":
        return runsOf(content.children, { ...look, italics: true });
      case "delete":
        return runsOf(content.children, { ...look, strike: true });
      case "link": {
        // Only keep links to web pages and mail addresses, because others, such as relative ones, lead nowhere from a
        // document.
        if (!/^(?:https?:\/\/|mailto:)[^\s<>"]+$/i.test(content.url)) return runsOf(content.children, look);
        const children = runsOf(content.children, { ...look, style: "Hyperlink" });
        return [new ExternalHyperlink({ link: content.url, children })];
      }
      case "inlineCode":
        return linesOf(content.value, { ...look, font: "Consolas", rightToLeft: false });
      case "break":
        return [new TextRun({ break: 1 })];
      case "html":
        return isNote(content) ? [] : linesOf(content.value, look);
      case "text":
        return linesOf(content.value, look);
      case "image":
        return linesOf(content.alt ?? "", look);
      default:
        return linesOf(plainText(content), look);
    }
  });
}

/** Whether this is an HTML comment, which readers should not see. */
const isNote = ({ value }: Html) => /^<!--.*-->$/s.test(value.trim());

/** Match the words of one direction, with the spaces and signs between them. */
const LATIN = /(\d{0,9}\p{Script=Latin}(?:[^\p{Script=Hebrew}\p{Script=Arabic}()]*[\p{Script=Latin}\d])?)/u;
const FROM_RIGHT =
  /([\p{Script=Hebrew}\p{Script=Arabic}](?:[^\p{Script=Latin}()]*[\p{Script=Hebrew}\p{Script=Arabic}])?)/u;

/** Splits a text into lines, because Word shows a line feed as a space. */
function linesOf(text: string, { rightToLeft = false, ...look }: RunLook = {}): TextRun[] {
  return text.split("\n").flatMap((line, at) =>
    // Create a run for each direction, because Word would reverse the order of words that run the other way.
    line.split(rightToLeft ? LATIN : FROM_RIGHT).map((part, index) => {
      const isOther = index % 2 === 1;
      return new TextRun({
        ...look,
        text: part,
        ...(rightToLeft !== isOther && { rightToLeft: true }),
        ...(at > 0 && index === 0 && { break: 1 }),
      });
    }),
  );
}

function tableOf({ children }: TableText): Table {
  const [header, ...others] = children;
  const hasHeader = header && plainText(header).trim() !== "";
  const rows = (hasHeader ? children : others).map(
    (row, at) =>
      new TableRow({
        tableHeader: hasHeader === true && at === 0,
        cantSplit: true,
        children: row.children.map(
          (cell) =>
            new TableCell({
              margins: CELL_MARGINS,
              ...(hasHeader && at === 0 && { shading: { fill: "F2F2F2" } }),
              children: [
                new Paragraph({
                  ...textOf(cell.children, hasHeader && at === 0 ? { bold: true } : {}),
                  spacing: { after: 0 },
                }),
              ],
            }),
        ),
      }),
  );
  return new Table({ width: { size: 100, type: WidthType.PERCENTAGE }, borders: GRID, rows });
}
