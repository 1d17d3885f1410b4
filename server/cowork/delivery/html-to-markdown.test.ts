/*
 * Compares whole output strings, so a changed space or blank line is enough to fail a case. Named
 * cases check the body, a separate test checks the title, and the last group measures processor
 * time on long repetitive input.
 */
import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../test/bench/cpu-time.js";
import { htmlToMarkdown } from "./html-to-markdown.js";

describe("htmlToMarkdown", () => {
  // Each row holds a name, the input and the expected body. Many inputs leave out closing tags, so
  // the results also fix where an element ends: `<li>a<li>b` must give two items.
  it.each([
    ["headings", "<h1>A</h1><p>b<br>c</p><h5>D</h5>", "# A\n\nb\nc\n\n### D"],
    [
      "lists and tables",
      "<ul><li>a<li>b</ul><table><tr><th>x<td>y<td>z</table>",
      "- a\n- b\n\n| x | y | z |\n| --- | --- | --- |",
    ],
    [
      "tables whose first row is no header",
      "<table><caption>Preise<tr><td>Tisch<td><ul><li>a|b<li>c</ul><tr><td>Stuhl</table>x",
      "Preise\n\n|  |  |\n| --- | --- |\n| Tisch | a\\|b, c |\n| Stuhl |  |\n\nx",
    ],
    [
      "tables that lay out a page",
      "<table><tr><td>&nbsp;<td><h2>A</h2><table><tr><th>x<th>y<tr><td>1<td>2</table><tr><td><td>b</table>",
      "## A\n\n| x | y |\n| --- | --- |\n| 1 | 2 |\n\nb",
    ],
    ["lists in lists", "<ol><li>a<ul><li>b</ul><li><p>c</ol>d", "1. a\n   - b\n2. c\n\nd"],
    ["lists of terms", "<dl><dt>A<dd>b<dd>c<dt>D<dd>e</dl>f", "A\n- b\n- c\n\nD\n- e\n\nf"],
    [
      "links",
      `<a href='https://x.test/?a=1&amp;b'>x</a> <a href="javascript:1">y</a>`,
      "[x](https://x.test/?a=1&b) y",
    ],
    [
      "former prices",
      "<p>Now <s>100 €</s> 80 €<del><p>a<ul><li>b <a href='https://x.test'>c</a></ul></del><s></s>d",
      "Now ~~100 €~~ 80 €\n\n~~a~~\n\n- ~~b [c](https://x.test)~~\n\nd",
    ],
    ["values with brackets", `<p title="a > b">c</p>`, "c"],
    ["quotes that don't add up", `<p title="a>b</p><p>c</p>`, "b\n\nc"],
    ["scripts, comments and declarations", "<!doctype html><script>a<b</script><!-- x > -->a<?x?>", "a"],
    [
      "words that look like marks",
      "<p>* 2*3 a_b _c_ [1]: `d` ~~e~~<br>- f<br>#1<br># g<br>---<ul><li>1. May</ul><pre>+ h</pre>&amp;amp; https://a.test/_b*",
      "\\* 2\\*3 a_b \\_c\\_ \\[1]: \\`d\\` \\~\\~e\\~\\~\n\\- f\n#1\n\\# g\n\\---\n\n- 1\\. May\n\n\\+ h\n\n\\&amp; https://a.test/_b*",
    ],
    ["words that look like tags", "<p>Use &lt;br&gt; here, 3 &lt; 4", "Use \\<br> here, 3 < 4"],
    ["plain characters", "1 < 2 &#228;&#0;&nbsp;&unknown; <", "1 < 2 ä\ufffd &unknown; <"],
  ])("turns %s into Markdown", (_, html, body) => {
    expect(htmlToMarkdown(html).body).toBe(body);
  });

  // The first title holds only a space and is skipped. The second also shows that tag names match
  // in any case, and that a line break within a title becomes one space.
  it("uses the first title that isn't empty", () => {
    expect(htmlToMarkdown("<title> </title><TITLE>A &amp;\n B</TITLE >x")).toEqual({
      title: "A & B",
      body: "x",
    });
  });

  it.each(["<title></title>", "<a ", "<!--", "<", `<a ">" `, "<a href='", "<title>", "</"])(
    "reads 1 MB of %s in a single pass",
    (part) => {
      // `repeat` drops the fraction of its count, so the 15 characters of `<title></title>` are
      // repeated 66,666 times. With parts such as `<a `, the only `>` is the last character, so
      // searching for it anew from each `<` would take quadratic time.
      const html = `${part.repeat(1_000_000 / part.length)}>`;
      const began = cpuTime();
      htmlToMarkdown(html);
      expect(cpuTime() - began).toBeLessThan(1_000);
    },
  );
});
