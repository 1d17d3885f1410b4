/*
 * Checks that text taken from PDF and Word files keeps what a reader of a contract relies on:
 * columns, ticked boxes, form values, struck prices and reading order. The tests of `pdfText` and
 * `docxText` build small documents in memory and send them through the separate reading process.
 * The others skip that process and hand made-up pieces of text to `pageText`, some of them first
 * through `withFormFields`, `uprightPage` or `mirrorRightToLeft`, so that exact positions can be
 * tested.
 */
import { describe, expect, it } from "vitest";
import { makeDocx, makePdf } from "../../../test/bench/index.js";
import { stopBoundRuns } from "../process/until-server-stops.js";
import { docxText, pdfText } from "./document-text.js";
import { withFormFields } from "./form-fields.js";
import { mirrorRightToLeft } from "./from-right.js";
import { pageText } from "./page-text.js";
import { uprightPage } from "./upright-page.js";

describe("pdfText", () => {
  // The empty second page gets no block, but it still counts, so the third page keeps its own
  // number.
  it("marks each page that has text with its number", async () => {
    const pdf = makePdf(["First (one)\nline two", "", "Third"]);
    expect(await pdfText(pdf)).toBe("[page 1]\nFirst (one)\nline two\n\n[page 3]\nThird");
  });

  it.each([7, 8, 12])("keeps each mark of a table in its column, in a font of %i points", async (points) => {
    const table = `Leistung\tbeauftragt\toptional\nBlog\t\tx\nSuche in Dokumenten\tx`;
    // The first line is skipped because it is the page mark. Blog's second cell is empty, so its
    // mark must end up below the third head, and a missing column would show as a wrong index.
    const [, head = "", blog = "", search = ""] = (await pdfText(makePdf([table], points))).split("\n");
    expect([blog.indexOf("x"), search.lastIndexOf("x")]).toEqual(
      ["optional", "beauftragt"].map((name) => head.indexOf(name)),
    );
  });

  it("reads the ticked, typed and chosen values of a form", async () => {
    const box = (at: number, state: string) =>
      `/FT/Btn/T(${at})/AS/${state}/V/${state}/Rect[30 ${at} 40 ${at + 10}]/AP<</N<</Yes 5 0 R/Off 5 0 R>>>>`;
    // Both buttons hold the value B, so A has to be read as not chosen and B as chosen.
    const radio = (left: number, value: string) =>
      `/FT/Btn/Ff 32768/T(${value})/V/B/Rect[${left} 738 ${left + 10} 748]/AP<</N<</${value} 5 0 R/Off 5 0 R>>>>`;
    const rectAt = (at: number) => `/Rect[120 ${at} 220 ${at + 12}]`;
    // The lines of the page are 12 points apart, and each field's height puts it beside one of
    // them. Field c lies below the last line, so it becomes a line of its own. Field d shares its
    // rectangle with the price, so its text would appear there if hidden fields were read.
    const fields = [
      ...[box(798, "Yes"), box(786, "Off"), `/FT/Tx/T(a)/V(1.400 EUR)${rectAt(774)}`],
      // A box without an appearance of its own, and two radio buttons with one of them chosen.
      ...["/FT/Btn/T(e)/Rect[30 750 40 760]", radio(30, "A"), radio(60, "B")],
      `/FT/Ch/Ff 131072/T(b)/V(g)/Opt[[(g)(Gold)][(s)(Silver)]]${rectAt(762)}`,
      // Text that was typed onto the page where it has no field.
      "/Subtype/FreeText/Contents(2027)/Rect[120 738 220 750]",
      ...[`/FT/Tx/T(c)/V(Ann Lee)${rectAt(720)}`, `/FT/Tx/T(d)/F 2/V(nobody sees it)${rectAt(774)}`],
    ];
    const pdf = makePdf(["Hosting\nMaintenance\nPrice\nPackage\nMail\nYear"], 10, fields);
    // Drops the page mark and shrinks the blanks that form columns, because only the order of the
    // values matters here.
    const [, ...lines] = (await pdfText(pdf)).split("\n").map((line) => line.replace(/ +/g, " ").trim());
    expect(lines).toEqual([
      "☑ Hosting",
      "☐ Maintenance",
      "Price 1.400 EUR",
      "Package Gold",
      "☐ Mail",
      "☐ Year ☑ 2027",
      "Ann Lee",
    ]);
  });

  it.each([10, 30])(
    "reads what is struck out in type of %i points: a PDF draws a line over it",
    async (points) => {
      const pdf = makePdf([`Care 90 EUR 80 EUR\n${"-".repeat(20)}`], points).toString("latin1");
      // Left, bottom, width and height of the line. At 10 points this is 72 803 38 1, which covers
      // "90 EUR" but neither "Care" nor the second price.
      const rule = [50 + 2.2 * points, 800 + 0.3 * points, 3.8 * points, 0.1 * points].join(" ");
      // Pads the drawing command to the length of the text that it replaces, because a PDF stores
      // the byte positions of its objects, and a shorter file would shift them.
      const line = (sign: string) => `${rule} re f`.padEnd(sign.length);
      const struck = Buffer.from(pdf.replace(/\(-+\) Tj/, line), "latin1");
      expect(await pdfText(struck)).toBe("[page 1]\nCare ~~90 EUR~~ 80 EUR");
    },
  );

  it("rejects a file that isn't a PDF, and stops with its caller and with the server", async () => {
    await expect(pdfText(Buffer.from("no"))).rejects.toThrow("The PDF could not be read.");
    const calls = [pdfText(makePdf(["x"]), AbortSignal.timeout(20)), pdfText(makePdf(["x"]))];
    // Takes hold of both promises before the runs are stopped, so that neither rejection goes
    // unhandled.
    const ends = Promise.allSettled(calls);
    stopBoundRuns();
    expect((await ends).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  });
});

/**
 * A text of size 10 whose characters are each 5 wide. `pageText` therefore puts a mark at its left
 * edge divided by 5: 200 gives 40 blanks, and 98 gives 20.
 */
const piece = (str: string, left: number, bottom = 700) => ({
  ...{ str, hasEOL: true, width: str.length * 5 },
  transform: [10, 0, 0, 10, left, bottom],
});

it("puts a mark next to a cell with several lines into its column", () => {
  const page = (left: number) => pageText([piece("Blog with", 50), piece("comments", 50), piece("x", left)]);
  expect(page(200)).toBe(`Blog with\ncomments\n${" ".repeat(40)}x`);
  expect(page(300)).toBe(`Blog with\ncomments\n${" ".repeat(60)}x`);
  expect(page(98)).toBe(`Blog with\ncomments\n${" ".repeat(20)}x`);
  // The second text is 600 points higher and further right, so it continues the sentence in the
  // next column of the page and must not be indented like a mark.
  const terms = ["All other terms are", "those of the general agreement"] as const;
  expect(pageText([piece(terms[0], 50, 100), piece(terms[1], 300)])).toBe(terms.join("\n"));
  // The first cell is merged with the one above.
  const care = { ...piece("Care", 50), hasEOL: false };
  const below = [care, piece("CHF", 300), piece("7", 300, 690), piece("x", 200, 680), piece("x", 250, 660)];
  expect(pageText(below).split("\n").slice(2)).toEqual([`${" ".repeat(40)}x`, `${" ".repeat(50)}x`]);
  // By position alone, the entries at 90 would get 18 blanks, but they belong to a list and not to
  // a column.
  const list = [piece("Terms of payment:", 50), piece("a)", 90, 680), piece("b)", 90, 660)];
  expect(pageText(list)).toBe("Terms of payment:\na)\nb)");
  // A drawing can place text anywhere, but the line must not become endless.
  expect(page(1e12).length).toBeLessThan(1_000);
});

it("keeps narrow headers apart, so that each mark is below its own", () => {
  const row = (...texts: [string, number][]) =>
    texts.map(([str, left], at) => ({ ...piece(str, left), hasEOL: at === texts.length - 1 }));
  // The gaps between the heads are only 7 to 10 points, no more than two characters.
  const heads = row(["Service", 50], ["Basic", 92], ["Plus", 127], ["Gold", 157], ["Team", 187]);
  const [head = "", ...rows] = pageText([
    ...heads,
    ...row(["Blog", 50], ["x", 157]),
    ...row(["Shop", 50], ["x", 187]),
  ]).split("\n");
  expect(rows.map((line) => line.indexOf("x"))).toEqual([head.indexOf("Gold"), head.indexOf("Team")]);
});

it("takes neither a bold word nor the text of a list's entry for a column", () => {
  const line = (...texts: [string, number][]) =>
    pageText(texts.flatMap(([str, left]) => [piece(" ", left), piece(str, left)].map(inLine)));
  // Without line ends, only the positions decide what is joined. "The" ends at 65 and "Client"
  // starts at 68.6, while the gap after the bullet is 13, yet both must give a single space.
  const inLine = (text: ReturnType<typeof piece>) => ({ ...text, hasEOL: false });
  // The positions are from a text in Verdana, which has the widest spaces.
  expect(line(["The", 50], ["Client", 68.6], ["pays", 102.2])).toBe("The Client pays");
  expect(line(["•", 50], ["Care and hosting", 68])).toBe("• Care and hosting");
});

it("puts a field's value into its line, even if the field is slightly higher", () => {
  const [price, unit] = [{ ...piece("Price:", 50), hasEOL: false }, piece("EUR", 200)];
  // The field starts 3 points above the line's base, but "Price:" reaches up to 707 and so
  // overlaps it. The value takes over the base of that text, 700.
  const field = { fieldType: "Tx", fieldValue: "1.400", rect: [90, 703, 190, 718] };
  const text = pageText(withFormFields([price, unit, piece("Term", 50, 682)], [field]));
  expect(text.replace(/ +/g, " ")).toBe("Price: 1.400 EUR\nTerm");
});

it("keeps the values of fields in the columns of the page", () => {
  const field = (fieldValue: string, left: number, bottom: number) => ({
    ...{ fieldType: "Tx", fieldValue, rect: [left, bottom - 3, left + 60, bottom + 12] },
  });
  // The left column comes first, as a PDF may draw it. For the field at 340, "Care:" is 15 points
  // away and "Setup:" 260, so the nearest text at the same height must win. The empty field adds
  // nothing.
  const pieces = [
    piece("Setup:", 50),
    piece("Total:", 50, 680),
    piece("Care:", 300),
    piece("Shop:", 300, 680),
  ];
  const fields = [
    field("1.400", 90, 700),
    field("2.000", 90, 680),
    field("90", 340, 700),
    field("", 340, 680),
  ];
  const lines = pageText(withFormFields(pieces, fields)).split("\n");
  expect(lines.map((line) => line.replace(/ +/g, " ").trim())).toEqual([
    "Setup: 1.400",
    "Total: 2.000",
    "Care: 90",
    "Shop:",
  ]);
});

it("doesn't join two prices of a printed form", () => {
  // No line end is marked between the two, so the jump of 60 points in height has to separate
  // them. Otherwise they would read as 121.400.
  const [months, price] = [{ ...piece("12", 50, 500), hasEOL: false }, piece("1.400", 50, 560)];
  expect(pageText([months, price])).toBe("12\n1.400");
});

it("reads a price with a shadow only once", () => {
  const [shadow, unit] = [{ ...piece("90", 50.8, 699.2), hasEOL: false }, piece(" EUR", 62)];
  expect(pageText([shadow, { ...piece("90", 50), hasEOL: false }, unit])).toBe("90 EUR");
  // Equal texts next to each other or in two rows aren't shadows.
  const narrow = { ...piece("l", 50), width: 2.2, hasEOL: false };
  // The second letter starts at 52.2, exactly where the first one ends, so it is a neighbour. A
  // shadow overlaps its text almost entirely.
  expect(pageText([narrow, { ...narrow, transform: [10, 0, 0, 10, 52.2, 700] }])).toBe("ll");
  expect(pageText([piece("90", 50), piece("90", 50, 688)])).toBe("90\n90");
});

it("doesn't add cents or the number of a footnote to a price", () => {
  const small = (str: string, left: number, bottom: number) => ({
    ...{ str, hasEOL: false, width: 4, transform: [6, 0, 0, 6, left, bottom] },
  });
  // The price ends at 90, where the cents start. They become superscript because they are raised
  // by 4 points. The last check shows that small type on the same base isn't enough.
  const price = { ...piece("Care $49", 50), hasEOL: false };
  expect(pageText([price, small("99", 90, 704), { ...piece(" a month", 94), hasEOL: false }])).toBe(
    "Care $49⁹⁹ a month",
  );
  expect(pageText([small("1", 50, 104), piece("12 months", 54, 100)])).toBe("¹12 months");
  expect(pageText([price, small("99", 90, 700)]), "on the line").toBe("Care $4999");
});

it.each([
  ["as it is", [10, 0, 0, 10], (x: number, y: number) => [x, y]],
  ["upwards", [0, 10, -10, 0], (x: number, y: number) => [600 - y, x]],
  ["upside down", [-10, 0, 0, -10], (x: number, y: number) => [600 - x, 600 - y]],
  ["downwards", [0, -10, 10, 0], (x: number, y: number) => [y, 600 - x]],
] as const)("finds the column of each mark on a page that is written %s", (_, matrix, position) => {
  // Turns an upright position into one on the rotated page of 600 by 600. Written upwards, the
  // point 200, 300 becomes 300, 200, and `uprightPage` has to undo that.
  const written = (str: string, left: number, bottom: number) => ({
    ...{ ...piece(str, 0), hasEOL: left > 100 },
    transform: [...matrix, ...position(left, bottom)],
  });
  const pieces = [
    ...[written("Service", 60, 300), written("ordered", 200, 300)],
    ...[written("Blog", 60, 280), written("x", 200, 280)],
  ];
  const [[left = 0, bottom = 0], [right = 0, top = 0]] = [position(45, 278), position(55, 288)];
  // Rotation can swap the corners. Upside down, 45 and 55 become 555 and 545, so the smaller value
  // has to be picked as the left edge again.
  const rect = [Math.min(left, right), Math.min(bottom, top), Math.max(left, right), Math.max(bottom, top)];
  const fields = [{ checkBox: true, fieldValue: "Yes", rect }];
  const upright = uprightPage({ pieces, fields, width: 600, height: 600 });
  const [head = "", row = ""] = pageText(withFormFields(upright.pieces, upright.fields)).split("\n");
  expect(row).toMatch(/^☑ Blog +x$/);
  expect(row.indexOf("x")).toBe(head.indexOf("ordered"));
});

it("reads a Hebrew page from the right, also where its words were drawn from the left", () => {
  const line = (...texts: [string, number][]) =>
    texts.map(([str, left], at) => ({ ...piece(str, left), hasEOL: at === texts.length - 1 }));
  // Mirroring turns a left edge into 600 minus the edge minus the width: the mark at 520 moves to
  // 75, the same as its head from 500, which is 25 wide. The rule moves to 49 to 66 and still
  // covers "900", now at 50 to 65.
  const pieces = [
    ...line(["(", 505], ["נטו", 510], [")", 525], ["900", 535], ["20", 555], ["סעיף", 570]),
    ...line(["שירות", 565], ["הוזמן", 500], ["אופציה", 420]),
    ...line(["בלוג", 570], ["x", 520]),
    ...line(["חנות", 570], ["x", 445]),
  ];
  const rules = [{ left: 534, right: 551, height: 703, thickness: 1 }];
  const page = mirrorRightToLeft({ pieces, fields: [], rules, width: 600 });
  const [sentence, head = "", ...rows] = pageText(page.pieces, page.rules).split("\n");
  expect(sentence).toBe("סעיף 20 ~~900~~ (נטו)");
  expect(rows.map((row) => row.indexOf("x"))).toEqual([head.indexOf("הוזמן"), head.indexOf("אופציה")]);
});

it("reads the boxes of a contract that was printed from Word", () => {
  // Both characters are from Unicode's private area and mean nothing outside their font, so they
  // have to be replaced with real boxes.
  expect(pageText([piece("\uf0fe Hosting", 50), piece("\uf06f Films", 50, 680)])).toBe("☑ Hosting\n☐ Films");
});

it("keeps the words of a justified line together, but puts evenly spaced marks into their columns", () => {
  const lineOf = (words: readonly string[], gap: number) => {
    let left = 50;
    return words.flatMap((word, at) => {
      const placed = { ...piece(word, left), hasEOL: false };
      left += placed.width + gap;
      return at === 0 ? [placed] : [{ ...piece(" ", left), hasEOL: false }, placed];
    });
  };
  // Both lines end at the margin.
  const whole = piece("The contract is made between", 50, 712);
  // With this gap the last word ends at 190, just like the 28 characters of the line above. That
  // shared margin marks the line as justified. The next two cases have no such line, so their
  // similar gaps separate columns: the marks at 70 and 90 land at 14 and 18.
  const words = lineOf(["die", "Acme", "AG", "in", "Ulm"], 17.5);
  expect(pageText([whole, ...words])).toBe(`${whole.str}\ndie Acme AG in Ulm`);
  expect(pageText(lineOf(["Service", "A", "B"], 15)), "the heads of a table").toMatch(
    /^Service {2,}A {2,}B$/,
  );
  expect(pageText(lineOf(["x", "x", "x"], 15))).toBe("x             x   x");
});

// The text is put into the file as XML, so the escaped sign has to come back as a plain one. The
// second file has only the first two letters of a ZIP archive, and `docxText` reports any reading
// that yields no text with this message.
it("reads Word files, and reports one without text", async () => {
  expect(await docxText(makeDocx(["One", "Two &amp; three"]))).toBe("One\nTwo & three");
  await expect(docxText(Buffer.from("PK"))).rejects.toThrow("The DOCX has no document body.");
});
