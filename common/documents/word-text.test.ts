import { expect, it } from "vitest";
import { cpuTime } from "../../test/bench/cpu-time.js";
import { wordText } from "./word-text.js";

it.each([
  [
    "paragraphs and breaks",
    "<w:p>One</w:p><w:p/><w:p>Two<w:br w:type='x'/>Three<w:cr/> </w:p>",
    "One\nTwo\nThree",
  ],
  ["tabs, but no tab stops", "<w:tab w:pos='9'/>A<w:tab/>B", "A\tB"],
  ["references", "R&amp;D &#8364;5 &#x41; &nbsp; &#x110000; &lt;b&gt;", "R&D €5 A &nbsp; &#x110000; <b>"],
  [
    "what is struck out",
    "Pay <w:delText xml:space='preserve'>100</w:delText>200<w:instrText>PAGEREF _T</w:instrText>",
    "Pay 200",
  ],
])("reads %s", (_, xml, text) => {
  expect(wordText(xml)).toBe(text);
});

it("isn't held up by a text of brackets", () => {
  const began = cpuTime();
  wordText("<".repeat(200_000));
  expect(cpuTime() - began).toBeLessThan(1_000);
});
