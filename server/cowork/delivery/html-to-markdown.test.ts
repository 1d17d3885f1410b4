import { describe, expect, it } from "vitest";
import { cpuTime } from "../../../test/bench/cpu-time.js";
import { htmlToMarkdown } from "./html-to-markdown.js";

describe("htmlToMarkdown", () => {
  it.each([
    ["headings", "<h1>A</h1><p>b<br>c</p><h5>D</h5>", "# A\n\nb\nc\n\n### D"],
    ["lists and tables", "<ul><li>a<li>b</ul><table><tr><th>x<td>y<td>z</table>", "- a\n- b\n\nx | y | z"],
    [
      "links",
      `<a href='https://x.test/?a=1&amp;b'>x</a> <a href="javascript:1">y</a>`,
      "[x](https://x.test/?a=1&b) y",
    ],
    ["values with brackets", `<p title="a > b">c</p>`, "c"],
    ["quotes that don't add up", `<p title="a>b</p><p>c</p>`, "b\n\nc"],
    ["scripts, comments and declarations", "<!doctype html><script>a<b</script><!-- x > -->a<?x?>", "a"],
    ["plain characters", "1 < 2 &#228;&#0;&nbsp;&unknown; <", "1 < 2 ä\ufffd &unknown; <"],
  ])("turns %s into Markdown", (_, html, body) => {
    expect(htmlToMarkdown(html).body).toBe(body);
  });

  it("takes the first title that says something", () => {
    expect(htmlToMarkdown("<title> </title><TITLE>A &amp;\n B</TITLE >x")).toEqual({
      title: "A & B",
      body: "x",
    });
  });

  it.each(["<title></title>", "<a ", "<!--", "<", `<a ">" `, "<a href='", "<title>", "</"])(
    "goes over 1 MB of %s once",
    (part) => {
      const html = `${part.repeat(1_000_000 / part.length)}>`;
      const began = cpuTime();
      htmlToMarkdown(html);
      expect(cpuTime() - began).toBeLessThan(1_000);
    },
  );
});
