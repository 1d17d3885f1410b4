import { CarriageReturn, Document, HeadingLevel, Packer, Paragraph, TextRun } from "docx";
import { markdownBlocks } from "./markdown-blocks.js";

export interface WordText {
  title: string;
  body?: string;
  description?: string;
}

const HEADINGS = [HeadingLevel.HEADING_1, HeadingLevel.HEADING_2, HeadingLevel.HEADING_3];

/** Stops the caller for as long as it takes. Gets the text as JSON, and gives the file as base64. */
export async function packWordHere(bytes: Uint8Array): Promise<string> {
  const { title, body = "", description }: WordText = JSON.parse(Buffer.from(bytes).toString("utf8"));
  const children = [
    new Paragraph({ text: title, heading: HeadingLevel.HEADING_1 }),
    ...markdownBlocks(body).map(({ text, level }) =>
      level > 0 ? new Paragraph({ text, heading: HEADINGS[level - 1] }) : paragraph(text),
    ),
    ...(description ? [paragraph(description)] : []),
  ];
  return Packer.toBase64String(new Document({ sections: [{ children }] }));
}

/** A line feed alone shows as a blank. */
function paragraph(text: string): Paragraph {
  const [first = "", ...others] = text.split("\n");
  const lines = others.flatMap((line) => ["\n", new CarriageReturn(), line]);
  return new Paragraph({ children: [new TextRun({ children: [first, ...lines] })] });
}
