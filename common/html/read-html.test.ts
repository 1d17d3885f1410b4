/*
 * Compares the text read from short pieces of HTML with the exact expected output. `readHtml` is
 * tested as plain text and as Markdown, and `outsideHtml` with the hidden parts of e-mails. Large
 * inputs also limit the CPU time and the length of the result.
 */
import { expect, it } from "vitest";
import { outsideHtml } from "../outside/html.js";
import { readHtml } from "./read-html.js";

it.each([
  ["<ul><li>Blue header</li><li><p>Red button</p></li></ul>", "- Blue header\n- Red button"],
  ["<ul><li>a<ul><li>b</li></ul></li><li></li></ul><p>c</p>", "- a\n- b\nc"],
  [
    "<table><tr><td><p>Price</p></td><td><p>20</p></td></tr><tr><td></td><td>x</td></tr></table>",
    "Price | 20\n| x",
  ],
  ["Gr&uuml;&szlig;e &#150; 5&nbsp;&euro; ?a=1&copy=2 &amp;lt;b&gt;", "Grüße – 5 € ?a=1&copy=2 &lt;b>"],
  ["<div>One</div><div><br></div><div>Two<br></div><div>Three</div>", "One\n\nTwo\nThree"],
  ["<p class=MsoNormal>One</p>\n<p>&nbsp;</p>\n<p> Two <b>b</b>, <i> c</i></p>", "One\n\nTwo b, c"],
  ["a<dl><dt>T<dd>d</dl><figure>f<figcaption>c</figcaption></figure>", "a\nT\nd\nf\nc"],
  ["<pre>\nif a:\n    <b>b</b>()\n</pre>c", "if a:\n    b()\nc"],
  [
    '<a href="https://a.test/x">the photo</a>, <a href="https://a.test/">a.test</a> <a href="mailto:b@a.test">b@a.test</a>',
    "the photo (https://a.test/x), a.test b@a.test",
  ],
  [
    "<table><tr><td width=9>&nbsp;</td><td><table><tr><td><p>One</p><p>Two</p></td></tr></table>Three</td></tr></table>",
    "One\nTwo\nThree",
  ],
  [
    "Blog, <s>Shop</s>, <span style='text-decoration:line-through'>90 <span>EUR</span></span> 80 <span>EUR</span>",
    "Blog, ~~Shop~~, ~~90 EUR~~ 80 EUR",
  ],
])("reads %s", (html, text) => {
  expect(readHtml(html).text).toBe(text);
});

// Text written as x must disappear, while a to d must remain. In "<b><div hidden>x</b>x", the
// closing "b" can't reach past the "div", so the second x stays hidden too.
it.each([
  ["<p hidden>x</p>a", "a"],
  ['<div style="color:red; Display: none !important">x<div>x</div>x</div>a', "a"],
  ["a<template><div>x</template>", "a"],
  // Elements that are never closed.
  ["<p hidden>x<p>a", "a"],
  ["<p hidden>x<div>a</div>", "a"],
  ["<div><span hidden>x</div>a", "a"],
  ["<ul><li hidden>x<ul><li>x</ul>x<li>a</ul>", "- a"],
  ["<table><tr><td hidden>x<table><tr><td>x</table><td>a<td>b</table>", "a | b"],
  ["<h2 hidden>x</h3>a<i hidden>x<h2>x</h2></i>", "a"],
  ["<a hidden>x<a>a</a>", "a"],
  ["<ul><li hidden>x<h2>x<li>x</h2></ul>a", "a"],
  ["<table hidden><tr><td>x<td>x</table>a<table><tr><td>b<td>c</table>", "a\nb | c"],
  // Closing tags that belong to another element.
  ["<b><div hidden>x</b>x</i></p>x</div>a", "a"],
  ["<div><table><tr><td><p hidden>x</div>x</table>a", "a"],
  // Elements that hide nothing.
  ["<td hidden>a", "a"],
  ["<table hidden>a <tr>b <td>x</td> c</table>", "a b c"],
  ["<div hidden><table>x<tr>x</table></div>a", "a"],
  ['<img style="display:none" src="a.png">a<input type="hidden">b', "ab"],
  ['<p hidden style="display:block">a</p><p style="font-size:0;visible:hidden">b</p>', "a\nb"],
  ["a<!-->b<!--x-->c<!--->d", "abcd"],
])("leaves out what an e-mail hides: %s", (html, text) => {
  expect(outsideHtml(html)).toBe(text);
});

it("reads an e-mail in one pass, however it hides its parts", () => {
  const texts = ["<b>", "<p hidden><b>", "<td hidden></i>", "<i></b>", "<div></span>", "</p><li hidden>"];
  for (const text of texts) {
    const begin = process.cpuUsage();
    outsideHtml(text.repeat(1_000_000 / text.length));
    // `cpuUsage` counts microseconds, so this allows three seconds of CPU time for about a million
    // characters.
    expect(process.cpuUsage(begin).user / 1_000, text).toBeLessThan(3_000);
  }
});

// Only digits change, so "st" stays. An unclosed "sup" ends with its paragraph, line or cell,
// otherwise the 900 and the 10 would be raised too.
it.each([
  ["49<sup>90</sup> €, CO<sub>2</sub>, 1<sup>st</sup>", "49⁹⁰ €, CO₂, 1st"],
  ["<p>12.500<sup>1</p><p>900 €<br>1</p>", "12.500¹\n900 €\n1"],
  ["<table><tr><td>5<sup>1<td>10</table>", "5¹ | 10"],
])("raises and lowers digits as the page does: %s", (html, text) => {
  expect(readHtml(html).text).toBe(text);
});

it("keeps the columns of a table with cells that span several", () => {
  const rows = [
    "<tr><th>Item</th><th>Hours</th><th>Rate</th><th>Price</th></tr>",
    '<tr><td rowspan="2">Site</td><td>10</td><td>90 €</td><td>900 €</td></tr>',
    "<tr><td>5</td><td>80 €</td><td>400 €</td></tr>",
    '<tr><td colspan="3">Total</td><td>1,300 €</td></tr>',
  ];
  // "Site" spans two rows, so the second one starts with an empty cell. "Total" spans three
  // columns and is followed by two empty cells, which keeps 1,300 € below "Price".
  expect(readHtml(`<table>${rows.join("")}</table>`, { markdown: true }).text.split("\n")).toEqual([
    "| Item | Hours | Rate | Price |",
    "| --- | --- | --- | --- |",
    "| Site | 10 | 90 € | 900 € |",
    "|  | 5 | 80 € | 400 € |",
    "| Total |  |  | 1,300 € |",
  ]);
});

// Filling up each row to the widest one would multiply the size: in the second case, 2,000 rows of
// 2,001 cells are about four million cells from 28,000 characters.
it.each([
  ["cells that reach over everything", "<tr><td colspan=100 rowspan=100>a<td>b".repeat(2_000)],
  ["one row that is wider than all others", "<tr><td>a".repeat(2_000) + "<td>a".repeat(2_000)],
  ["more rows than a call has room for", "<tr><td>a".repeat(130_000)],
])("writes no more than a table contains: %s", (_, rows) => {
  const { text } = readHtml(`<table>${rows}</table>`, { markdown: true });
  expect(text.length).toBeLessThan(rows.length);
});

// After "1. a", the next number would be 2. The value 7 differs, so the mark changes to ")" and
// the count goes on with 8.
it.each([
  ["text between them", "<ol><li>a<li>b</ol><p>c</p><ol start=3><li>d</ol>", "1. a\n2. b\n\nc\n\n3. d"],
  ["a number of their own", "<ol><li>a<li value=7>b<li>c</ol>", "1. a\n7) b\n8) c"],
  // Each list needs another mark than the one before. Otherwise Markdown would continue the first list's numbers.
  ["another list right behind", "<ol><li>a</ol><ol><li>b</ol><ol><li>c</ol>", "1. a\n\n1) b\n\n1. c"],
])("numbers lists as the page does if they have %s", (_, html, text) => {
  expect(readHtml(html, { markdown: true }).text).toBe(text);
});
