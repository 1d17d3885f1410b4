import { zipSync } from "fflate";

const COLUMN_POINTS = 150;

/**
 * Returns a PDF with one page for each text. An empty text gives an empty page. A tab continues the line in the next
 * column. `fields` are form fields for the first page, in PDF syntax.
 */
export function makePdf(pages: readonly string[], letterPoints = 10, fields: readonly string[] = []): Buffer {
  const firstField = 4 + pages.length * 2;
  const annots = `/Annots[${fields.map((_, index) => `${firstField + index} 0 R`).join(" ")}]`;
  const objects = [
    "<</Type/Catalog/Pages 2 0 R>>",
    `<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, page) => `${4 + page * 2} 0 R`).join(" ")}]>>`,
    "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
    ...pages.flatMap((text, page) => {
      const lines = text.split("\n").map((line) => {
        const cells = line.split("\t").map((cell) => `(${cell.replace(/[()\\]/g, "\\$&")}) Tj`);
        return `${cells.join(` ${COLUMN_POINTS} 0 Td `)} ${(1 - cells.length) * COLUMN_POINTS} -12 Td`;
      });
      const stream = text && `BT /F1 ${letterPoints} Tf 50 800 Td ${lines.join(" ")} ET`;
      return [
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 600 850]/Resources<</Font<</F1 3 0 R>>>>/Contents ${5 + page * 2} 0 R${page === 0 ? annots : ""}>>`,
        `<</Length ${stream.length}>>stream\n${stream}\nendstream`,
      ];
    }),
    ...fields.map(
      (field) => `<</Type/Annot${field.startsWith("/Subtype") ? "" : "/Subtype/Widget"}${field}>>`,
    ),
  ];
  let file = "%PDF-1.4\n";
  const offsets = objects.map((object, index) => {
    const offset = file.length;
    file += `${index + 1} 0 obj${object}endobj\n`;
    return `${String(offset).padStart(10, "0")} 00000 n \n`;
  });
  const end = `trailer<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${file.length}\n%%EOF`;
  const table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${offsets.join("")}`;
  return Buffer.from(file + table + end, "latin1");
}

/** Returns a Word file with one paragraph for each text, or with this XML as its body. */
export function makeDocx(content: readonly string[] | string): Buffer {
  const body =
    typeof content === "string"
      ? content
      : content.map((text) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`).join("");
  return Buffer.from(zipSync({ "word/document.xml": Buffer.from(`<w:document>${body}</w:document>`) }));
}

/** Returns a spreadsheet. Each sheet is a list of rows with texts and numbers. */
export function makeXlsx(sheets: readonly (readonly (readonly (string | number)[])[])[]): Buffer {
  const cell = (value: string | number) =>
    typeof value === "number" ? `<c><v>${value}</v></c>` : `<c t="inlineStr"><is><t>${value}</t></is></c>`;
  const names = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
  const files = sheets.map((rows, index) => {
    const content = rows.map((row) => `<row>${row.map(cell).join("")}</row>`).join("");
    const text = `<worksheet xmlns="${names}"><sheetData>${content}</sheetData></worksheet>`;
    return [`xl/worksheets/sheet${index + 1}.xml`, new TextEncoder().encode(text)];
  });
  return Buffer.from(zipSync(Object.fromEntries(files)));
}
