/*
 * Checks how a note looks when it is read and while it is edited, and that parsing stays fast on
 * pasted text. For reading, the note is rendered to static HTML without its classes. For editing,
 * the decorations are read from an editor state, so no browser is needed. Small tests of the
 * composer's height and of times follow.
 */
import { EditorState } from "@codemirror/state";
import { EditorView } from "@codemirror/view";
import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, it } from "vitest";
import { readComposerHeight } from "./composer-height.js";
import { formatDayTime } from "./day-time.js";
import { renderNoteMarkdown } from "./note-markdown.js";
import { notePreview } from "./note-preview.js";
import { noteParser } from "./note-syntax.js";

const html = (text: string) => renderToStaticMarkup(renderNoteMarkdown(text)).replace(/ class="[^"]*"/g, "");
const inline = (text: string) => html(text).replace(/^<div><p>|<\/p><\/div>$/g, "");

/** Returns the visible text, and the first class of each style. */
function previewOf(doc: string, anchor: number) {
  const state = EditorState.create({ doc, selection: { anchor }, extensions: notePreview });
  const styles: string[] = [];
  let shown = "";
  let at = 0;
  for (const decorations of state.facet(EditorView.decorations)) {
    // Such a source needs an editor view to compute its decorations, and there is none here.
    if (typeof decorations === "function") continue;
    decorations.between(0, doc.length, (from, to, { spec }) => {
      if (spec.class) {
        styles.push(spec.class.split(" ")[0]);
      } else {
        // A decoration without a class hides its range. With "a **b**" and the caret at 0, 2 to 4
        // and 5 to 7 are hidden, which adds "a " and then "b".
        shown += doc.slice(at, from);
        at = to;
      }
    });
  }
  return { shown: shown + doc.slice(at), styles };
}

describe("a note's Markdown", () => {
  it.each([
    ["**a _b_** ~~c~~", "<strong>a <em>b</em></strong> <s>c</s>"],
    ["__a__ and ***b***", "<u>a</u> and <em><strong>b</strong></em>"],
    ["some_long_name, 2 * 3 * 4", "some_long_name, 2 * 3 * 4"],
    ["`a *b*` and ``c`d``", "<code>a *b*</code> and <code>c`d</code>"],
    ["\\*a* <b>", "\\*a* &lt;b&gt;"],
    ["[ ] todo, [see](ftp://a)", "[ ] todo, see"],
    ["one\ntwo *and\nthree*", "one\ntwo <em>and\nthree</em>"],
    ["[x] done, [a][b], [c]()", "[x] done, [a][b], [c]()"],
    ["  if (a)\n    b();", "  if (a)\n    b();"],
    ["&amp; <!-- a -->", "&amp;amp; &lt;!-- a --&gt;"],
  ])("draws %j", (text, expected) => {
    expect(inline(text)).toBe(expected);
  });

  it.each([
    ["(www.a.test/b_(c)).", "https://www.a.test/b_(c)"],
    ["[wiki](www.a.test)", "https://www.a.test"],
    ["_x_ an_n@a.test, y", "mailto:an_n@a.test"],
    ["see HTTPS://a.test/?b=c_d_e!", "HTTPS://a.test/?b=c_d_e"],
    ["http://localhost:3000/a", "http://localhost:3000/a"],
    ["www.a.test?b=c", "https://www.a.test?b=c"],
    ["[http://a.test](<http://b.test> 'c')", "http://b.test"],
    ["[see http://a.test]", "http://a.test"],
    ["<https://a.test/b>", "https://a.test/b"],
    ["javascript:alert(1) a@b //c.test", undefined],
    ["[x](javascript:alert)", undefined],
  ])("links %j to %s", (text, target) => {
    expect(/href="([^"]*)"/.exec(inline(text))?.[1]).toBe(target);
  });

  it("draws headings, quotes, lists and code", () => {
    const text = "## T *i* ##\n> said\n> she\n\n3. a\n   - b\n4. c\n```ts\n**x**\n```\nend";
    expect(html(text)).toBe(
      [
        "<div><h2>T <em>i</em></h2><blockquote><p>said\nshe</p></blockquote>",
        '<ol start="3"><li><p>a</p><ul><li><p>b</p></li></ul></li><li><p>c</p></li></ol>',
        "<pre><code>**x**</code></pre><p>end</p></div>",
      ].join(""),
    );
  });

  // Four leading blanks don't make a code block here: the lines become a paragraph with their
  // blanks, and "*h*" keeps its asterisks.
  it("keeps lines of dashes, line breaks and indentation", () => {
    const text = "a\n---\n***\n> > b\n> > [c\n> > d](e)\n> ```\n> f\n>  g\n> ```\n\n    *h*\n      i";
    expect(html(text)).toBe(
      [
        "<div><p>a</p><p>---</p><p>***</p><blockquote><blockquote><p>b\nc\nd</p></blockquote>",
        "<pre><code>f\n g</code></pre></blockquote><p>    *h*\n      i</p></div>",
      ].join(""),
    );
  });

  // A caret at the edge counts as touching: at 7, where "**b**" ends, its marks stay, while
  // "__c__", which starts at 8, loses its own. In the last row the caret is in the outer quote
  // only, so "> > b" keeps its first ">" and loses the second.
  it.each([
    ["a **b** __c__", 0, "a b c", "font-bold, underline"],
    ["a **b** __c__", 7, "a **b** c", "font-bold, underline"],
    ["x\n## `a` ~~b~~ ##", 0, "x\na b ", "text-[1.1em], rounded-control, line-through"],
    ["x\n# a", 3, "x\n# a", "text-[1.25em]"],
    ["[x] [a](www.b 'c') www.d", 0, "[x] a www.d", "text-accent"],
    ["x\n\n> a\n> > b\n> > *c*\n> d", 0, "x\n\na\nb\nc\nd", "text-muted, text-muted, italic"],
    ["x\n\n> a\n> > b\n> > *c*\n> d", 4, "x\n\n> a\n> b\n> c\n> d", "text-muted, text-muted, italic"],
  ])("is formatted while it is edited: %j with the caret at %i", (doc, anchor, shown, styles) => {
    const preview = previewOf(doc, anchor);
    expect([preview.shown, preview.styles.join(", ")]).toEqual([shown, styles]);
  });

  it("is parsed quickly, whatever was pasted", () => {
    // The length of each text in characters: "*a", for example, is repeated 10,000 times.
    const size = 20_000;
    const texts = ["*a", "_a a* ", "[", "[a](", "> ", "- ", "`a``", "a@", "www.a)", "\n", "x\n\n"];
    // Counts only this process's own time, because others may keep the machine busy.
    const start = process.cpuUsage();
    for (const text of texts) noteParser.parse(text.repeat(size / text.length));
    // CPU time is counted in microseconds, so this allows 3 seconds for all the texts together.
    expect(process.cpuUsage(start).user / 1000).toBeLessThan(3_000);
  });
});

// Stored text that isn't a number gives 63, as do 10 and 0, while 500 is cut to 168.
it.each([
  ["500", 168],
  ["10", 63],
  ["0", 63],
  ["x", 63],
  ["100", 100],
])("reads a stored composer height of %s as %i", (text, height) => {
  expect(readComposerHeight(text)).toBe(height);
});

// Calendar days count, not hours: 23:59 on the day before is only two minutes before 00:01, but is
// still "Yesterday".
it.each([
  [0, /^Today \d/],
  [1, /^Yesterday \d/],
  [2, /2026/],
])("formats a time from %i days ago", (days, text) => {
  expect(
    formatDayTime(new Date(2026, 2, 2 - days, 23, 59).toISOString(), new Date(2026, 2, 2, 0, 1)),
  ).toMatch(text);
});
