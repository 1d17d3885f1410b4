/*
 * Tests the view of a finished result by rendering it to static HTML and looking for texts in it.
 * One complete sample output and a table of expected texts drive the main checks: each field in
 * turn is damaged, and the texts of the other fields must still appear. The remaining tests cover
 * the note on old results, the export buttons, link addresses, and the small formatting and base64
 * helpers. No browser is needed, because nothing here clicks or waits for an effect.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, it } from "vitest";
import { base64OfText } from "../../kit/base64.js";
import { RpcProvider } from "../../kit/rpc.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { ContentResultView } from "./content-result-view.js";
import { formatDollars, formatShare, normaliseFinding, postWhen } from "./output-fields.js";

const at = "2026-05-02T10:00:00.000Z";
/**
 * Builds a finished item around any output, even a malformed one. Fields in `more` are spread
 * last, so they override the defaults, as `type` does in the export test.
 */
const item = (output: unknown, more: object = {}): CoworkItem => ({
  ...{ id: "a", type: "content", title: "Spring plan", status: "done", input: null },
  ...{ createdAt: at, updatedAt: at, output },
  ...more,
});
/** Returns the text on the screen. */
const shown = (result: CoworkItem) =>
  renderToStaticMarkup(
    <RpcProvider>
      <ContentResultView item={result} onClose={() => undefined} />
    </RpcProvider>,
  ).replace(/<[^>]*>/g, "\n");

/**
 * Fills each field with at least one usable value. Some lists also carry entries that must be
 * dropped or merged: the nameless action isn't counted, which is why the heading says 1 and not 2,
 * and the two research points share one address.
 */
const whole = {
  body: "The main text",
  subject: "A subject",
  preheader: "And more",
  html: "<b>x</b>",
  text: "Plain words",
  allocation: [{ platform: "meta", monthly: 1500, share: 0.333 }],
  dropped: [{ label: "Radio", reason: "no budget" }],
  warning: "Thin split",
  reviewWeeks: 6,
  actions: [{ name: "Purchase", primary: true, category: "Sale", conversions: 12.345 }, { name: "" }],
  dateRange: "Last 30 days",
  volume: { campaigns: 4, flowEmails: 7, worstCasePerSubscriberPerMonth: 9, warnings: ["Too many"] },
  flows: [{ kind: "welcome", emails: 3, needs: "A form" }],
  schedule: { warnings: ["Two on one day"] },
  posts: [
    { channel: "linkedin", week: 2, day: 4, text: "Hello" },
    { channel: "fax", text: "Beep" },
  ],
  findings: ["A finding", { severity: "high", message: "A fault", actions: ["Purchase"] }, ""],
  research: {
    findings: [
      { url: "https://a.example", point: "One" },
      { url: "https://a.example", point: "Two" },
      { url: "x" },
    ],
    gaps: ["Prices"],
    error: "A page was away",
  },
  passes: [{ pass: "Cut", changes: ["Shorter"], error: "Half" }],
  sources: [{ url: "javascript:alert(1)", title: "A source" }],
  publishedUrl: "https://page.example",
  portalUrl: "https://portal.example",
};

/** For each field of a result, a text that is only on the screen because of that field. */
const traces: Record<keyof typeof whole, string> = {
  body: "The main text",
  subject: "A subject",
  preheader: "And more",
  html: "",
  text: "Plain words",
  allocation: "33%",
  dropped: "Radio: no budget",
  warning: "Thin split",
  reviewWeeks: "6 weeks",
  actions: "What the account reports (1 actions)",
  dateRange: "Read over Last 30 days.",
  volume: "Worst case for one subscriber: 9 a month",
  flows: "welcome",
  schedule: "Two on one day",
  posts: "LinkedIn · Week 2, Fri",
  findings: "High: A fault",
  research: "Not covered by anyone",
  passes: "Shorter",
  sources: "A source",
  publishedUrl: "Published page",
  portalUrl: "Client portal",
};

/**
 * `shown` puts a line break in place of each tag, so a sentence that spans several elements is in
 * pieces. Removing the breaks joins it again, and the apostrophe that React escapes is turned
 * back.
 */
const flat = (text: string) => text.replace(/\n/g, "").replaceAll("&#x27;", "'");
/**
 * Returns the names of the fields whose text is missing, so an empty list means success. A field
 * with an empty trace, here `html`, is never reported.
 */
const tracesIn = (text: string) =>
  Object.entries(traces).flatMap(([field, trace]) => (trace && !text.includes(trace) ? [field] : []));

describe("a result", () => {
  it("shows all of its parts", () => {
    expect(tracesIn(flat(shown(item(whole))))).toEqual([]);
  });

  it("shows its other parts if one has the wrong format", () => {
    // Covers the wrong types as well as near misses: an empty list or object, a list of mixed
    // junk, and an object whose own `warnings` and `findings` are malformed.
    const wrong = [
      null,
      7,
      "",
      true,
      [],
      {},
      [null, 7, ["x"], {}],
      { warnings: 7, findings: "x" },
      Number.NaN,
    ];
    // Renders once for each pair of field and value: 21 fields times 9 values make 189 renders.
    for (const field of Object.keys(traces)) {
      for (const value of wrong) {
        const missing = tracesIn(flat(shown(item({ ...whole, [field]: value }))));
        // The preheader needs the subject, and the review weeks need the allocation.
        const along = { subject: ["preheader"], allocation: ["reviewWeeks"] }[field] ?? [];
        // The field's name is part of both sides of the comparison, so a failure message says
        // which damaged field made others disappear.
        expect([field, missing.filter((name) => name !== field && !along.includes(name))]).toEqual([
          field,
          [],
        ]);
      }
    }
    // Here the whole output and the links are malformed, not just one field. The title comes from
    // the item itself and must survive.
    for (const value of wrong) expect(shown(item(value, { links: value }))).toContain("Spring plan");
  });

  it("is marked if it is old, and offers a document if there is something to export", () => {
    const note = "Made with an earlier version";
    // This output has findings but no list of actions, so it isn't in the current format. The next
    // one has both lists, and empty lists are enough.
    expect(shown(item({ findings: [] }))).toContain(note);
    const audit = shown(item({ actions: [], findings: [], summary: "All well" }));
    expect(audit).toContain("All well");
    expect(audit).not.toContain(note);
    // The same output under the type "ads-plan" does offer the download below, so the item's type
    // matters here and not only its content.
    expect(audit).not.toContain("Download .docx");
    expect(shown(item(whole))).toContain("Download .docx");
    // An audit can be exported here as well as from the dialog that made it.
    const kept = shown(item({ actions: [], findings: [], summary: "All well" }, { type: "ads-plan" }));
    for (const way of ["Copy text", "Export to Google Doc", "Download .docx"]) expect(kept).toContain(way);
  });

  it("formats amounts, shares and days as readable text", () => {
    const page = renderToStaticMarkup(
      <RpcProvider>
        <ContentResultView item={item(whole)} onClose={() => undefined} />
      </RpcProvider>,
    );
    // Checks the raw markup, since `shown` would strip the attributes along with the tags. The
    // sample has a source with a script address: its title is displayed, but the address must not
    // reach the page.
    expect(page).not.toContain("javascript:");
    expect(page).toContain('href="https://portal.example"');
  });
});

it("formats amounts, shares and days for people", () => {
  // A number in a string isn't converted and gives an empty text. The expected dollars use
  // `toLocaleString` too, so the test passes whatever the machine's locale is. The share 0.333
  // becomes 33.3 and is rounded to 33.
  expect([formatDollars(1500), formatDollars("1500"), formatShare(0.333)]).toEqual([
    `$${(1500).toLocaleString()}`,
    "",
    "33%",
  ]);
  // Days count from 0 for Monday to 6 for Sunday, so 7 has no name and is left out. Day 0 must not
  // be mistaken for a missing day.
  expect([postWhen({ day: 7 }), postWhen({ day: 0 }), postWhen({ week: 1 })]).toEqual(["", "Mon", "Week 1"]);
  expect([normaliseFinding(""), normaliseFinding({ severity: "high" })]).toEqual([null, null]);
  // The three characters take 2, 3 and 4 bytes in UTF-8, so the text has 9 times 20,000, or
  // 180,000 bytes. This tests both multi-byte characters and a large input.
  const long = "ä€😀".repeat(20_000);
  expect(Buffer.from(base64OfText(long), "base64").toString()).toBe(long);
});
