/*
 * Checks the findings for the HTML of an e-mail, including their exact wording. The table appends
 * each piece of HTML to a mail without problems, so that every finding comes from that piece.
 * Further tests cover what a mail lacks, its plain text part, and the time that very repetitive
 * input takes.
 */
import { expect, it } from "vitest";
import { cpuTime } from "../../test/bench/cpu-time.js";
import { lintEmailHtml, plainTextFinding } from "./email-lint.js";

/** An e-mail without any problems. */
const SOUND =
  '<meta name="color-scheme" content="light dark"><table role="presentation"><tr><td style="font-size:14px">' +
  "<img src=a.png alt><a href='#'>Unsubscribe</a></td></tr></table>";

// Only three of the five images lack an alt, because text inside other attributes and `data-alt`
// don't count, while an `ALT` in capitals does. A table in a conditional comment counts as a
// layout table too. Sizes of 0px and 1px pass as hidden text, and 12.5px is reported although 9px
// follows. The heavy mail has only 51,000 "é", but each takes two bytes in UTF-8, so the size must
// be measured in bytes.
it.each([
  ["a sound mail", "", []],
  ["text that only looks like tags", "a < b, <abbr>, <image>, display: inline-grid", []],
  [
    "images without alt",
    `<img><IMG src="alt=x" data-alt="x"/><img title='a > b alt="c"'><img title="1 > 2" ALT='x'><img src="a"alt="b">`,
    ["email-img-no-alt: 3 image(s) with no alt attribute. With images off, the alt text IS the email."],
  ],
  [
    "what clients strip",
    '<Form><link href="a.css" rel="stylesheet">',
    [
      "email-forbidden-tag: Script, form or iframe. Stripped by every client, and their presence raises a spam score.",
      "email-external-css: External stylesheet. Email clients do not fetch it.",
    ],
  ],
  [
    "a layout that Outlook collapses",
    '<!--[if mso]><table><![endif]--><table role=\'presentation\'><table style="display : FLEX" role="none">',
    [
      "email-modern-css: Flexbox or grid. The Word engine Outlook uses ignores it and the layout collapses to one column.",
      'email-table-role: 2 layout table(s) without role="presentation". A screen reader reads them as data tables.',
    ],
  ],
  [
    "small text, but not hidden text",
    "<p style='font-size:0px;font-size: 1px; font-size:13px; font-size:12.5px; font-size:9px'>",
    ["email-font-too-small: 12.5px text. Nothing below 13px is legible on a phone."],
  ],
  [
    "a heavy mail",
    "é".repeat(51_000),
    [
      "email-too-heavy: 102KB. Gmail clips past 102KB and hides the rest, usually taking the unsubscribe with it.",
    ],
  ],
])("checks %s", (_, html, expected) => {
  const findings = lintEmailHtml(SOUND + html);
  expect(findings.map(({ rule, detail }) => `${rule}: ${detail}`)).toEqual(expected);
  // These findings concern the mail as a whole, so they have no line of their own, and 0 puts them
  // before those that do.
  expect(findings.every(({ line }) => line === 0)).toBe(true);
});

it("reports what an e-mail lacks", () => {
  expect(lintEmailHtml("<p>Hello</p>").map(({ rule }) => rule)).toEqual([
    "email-no-color-scheme",
    "email-no-unsubscribe",
  ]);
  // Text without any tags gets no findings, not even for the missing colour scheme and unsubscribe
  // link.
  expect(lintEmailHtml("Hello, no HTML at all.")).toEqual([]);
  expect(plainTextFinding(" \n")).toMatchObject({ rule: "email-no-plain-text" });
  expect(plainTextFinding("Hello")).toBeNull();
});

it.each(["<img ", "<", "<a='\"", "<img alt=", "=  ", '<p ="', "display:", "font-size:1", "<a\n\n\n"])(
  "handles endless repetitions of %j quickly",
  (part) => {
    // Makes about 400,000 characters whatever the length of the part, because `repeat` rounds the
    // count down. The tag in front keeps the input from being plain text, which has nothing to
    // report.
    const html = `<p>${part.repeat(400_000 / part.length)}`;
    const began = cpuTime();
    lintEmailHtml(html);
    // A regular expression that backtracks would take seconds.
    expect(cpuTime() - began).toBeLessThan(500);
  },
);
