import { describe, expect, it } from "vitest";
import { makeDocx, makePdf } from "../../../test/bench/index.js";
import { stopBoundRuns } from "../process/until-server-stops.js";
import { docxText, pdfText } from "./document-text.js";

describe("pdfText", () => {
  it("marks each page that has a text with its number", async () => {
    const pdf = makePdf(["First (one)\nline two", "", "Third"]);
    expect(await pdfText(pdf)).toBe("[page 1]\nFirst (one)\nline two\n\n[page 3]\nThird");
  });

  it("refuses what is no PDF, and ends with its caller and with the server", async () => {
    await expect(pdfText(Buffer.from("no"))).rejects.toThrow("The PDF could not be read.");
    const calls = [pdfText(makePdf(["x"]), AbortSignal.timeout(20)), pdfText(makePdf(["x"]))];
    const ends = Promise.allSettled(calls);
    stopBoundRuns();
    expect((await ends).map(({ status }) => status)).toEqual(["rejected", "rejected"]);
  });
});

it("reads Word files, and says when one has no text", async () => {
  expect(await docxText(makeDocx(["One", "Two &amp; three"]))).toBe("One\nTwo & three");
  await expect(docxText(Buffer.from("PK"))).rejects.toThrow("The DOCX has no document body.");
});
