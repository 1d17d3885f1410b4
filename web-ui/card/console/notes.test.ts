import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, it } from "vitest";
import { readComposerHeight } from "./composer-height.js";
import { formatDayTime } from "./day-time.js";
import { renderNoteMarkdown } from "./note-markdown.js";
import { noteParser } from "./note-syntax.js";

const html = (text: string) => renderToStaticMarkup(renderNoteMarkdown(text)).replace(/ class="[^"]*"/g, "");
const inline = (text: string) => html(text).replace(/^<div><p>|<\/p><\/div>$/g, "");

describe("a note's Markdown", () => {
  it.each([
    ["**a _b_** ~~c~~", "<strong>a <em>b</em></strong> <s>c</s>"],
    ["__a__ and ***b***", "<u>a</u> and <em><strong>b</strong></em>"],
    ["some_long_name, 2 * 3 * 4", "some_long_name, 2 * 3 * 4"],
    ["`a *b*` and ``c`d``", "<code>a *b*</code> and <code>c`d</code>"],
    ["\\*a* <b>", "\\*a* &lt;b&gt;"],
    ["[ ] todo, [see](ftp://a)", "[ ] todo, see"],
    ["one\ntwo *and\nthree*", "one\ntwo <em>and\nthree</em>"],
  ])("draws %j", (text, expected) => {
    expect(inline(text)).toBe(expected);
  });

  it.each([
    ["(www.a.test/b_(c)).", "https://www.a.test/b_(c)"],
    ["[wiki](www.a.test)", "https://www.a.test"],
    ["_x_ an_n@a.test, y", "mailto:an_n@a.test"],
    ["see HTTPS://a.test/?b=c_d_e!", "HTTPS://a.test/?b=c_d_e"],
    ["javascript:alert(1) a@b //c.test", undefined],
    ["[x](javascript:alert)", undefined],
  ])("leads from %j to %s", (text, target) => {
    expect(/href="([^"]*)"/.exec(inline(text))?.[1]).toBe(target);
  });

  it("knows headings, quotes, lists and code", () => {
    const text = "## T *i* ##\n> said\n> she\n\n3. a\n   - b\n4. c\n```ts\n**x**\n```\nend";
    expect(html(text)).toBe(
      [
        "<div><h2>T <em>i</em></h2><blockquote><p>said\nshe</p></blockquote>",
        '<ol start="3"><li><p>a</p><ul><li><p>b</p></li></ul></li><li><p>c</p></li></ol>',
        "<pre><code>**x**</code></pre><p>end</p></div>",
      ].join(""),
    );
  });

  it("is read within a key press, whatever was pasted", () => {
    const size = 20_000;
    const texts = ["*a", "_a a* ", "[", "[a](", "> ", "- ", "`a``", "a@", "www.a)", "\n", "x\n\n"];
    const start = performance.now();
    for (const text of texts) noteParser.parse(text.repeat(size / text.length));
    expect(performance.now() - start).toBeLessThan(2_000);
  });
});

it.each([
  ["500", 168],
  ["10", 63],
  ["0", 63],
  ["x", 63],
  ["100", 100],
])("a stored composer height of %s counts as %i", (text, height) => {
  expect(readComposerHeight(text)).toBe(height);
});

it.each([
  [0, /^Today \d/],
  [1, /^Yesterday \d/],
  [2, /^[\d./]+$/],
])("%i days ago reads so", (days, text) => {
  expect(
    formatDayTime(new Date(2026, 2, 2 - days, 23, 59).toISOString(), new Date(2026, 2, 2, 0, 1)),
  ).toMatch(text);
});
