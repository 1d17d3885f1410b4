import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, it } from "vitest";
import { base64OfText } from "../../kit/base64.js";
import { RpcProvider } from "../../kit/rpc.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import { ContentResultView } from "./content-result-view.js";
import { formatDollars, formatShare, normaliseFinding, postWhen } from "./output-fields.js";

const at = "2026-05-02T10:00:00.000Z";
const item = (output: unknown, more: object = {}): CoworkItem => ({
  ...{ id: "a", type: "content", title: "Spring plan", status: "done", input: null },
  ...{ createdAt: at, updatedAt: at, output },
  ...more,
});
/** The words on the screen. */
const shown = (result: CoworkItem) =>
  renderToStaticMarkup(
    <RpcProvider>
      <ContentResultView item={result} onClose={() => undefined} />
    </RpcProvider>,
  ).replace(/<[^>]*>/g, "\n");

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

/** By field: what stands on the screen because of it, and of nothing else. */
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

const flat = (text: string) => text.replace(/\n/g, "").replaceAll("&#x27;", "'");
const tracesIn = (text: string) =>
  Object.entries(traces).flatMap(([field, trace]) => (trace && !text.includes(trace) ? [field] : []));

describe("a result", () => {
  it("shows whatever parts it has", () => {
    expect(tracesIn(flat(shown(item(whole))))).toEqual([]);
  });

  it("opens with any of its parts in any wrong shape, and shows the others", () => {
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
    for (const field of Object.keys(traces)) {
      for (const value of wrong) {
        const missing = tracesIn(flat(shown(item({ ...whole, [field]: value }))));
        // The preheader stands under the subject, and the weeks under the split.
        const along = { subject: ["preheader"], allocation: ["reviewWeeks"] }[field] ?? [];
        expect([field, missing.filter((name) => name !== field && !along.includes(name))]).toEqual([
          field,
          [],
        ]);
      }
    }
    for (const value of wrong) expect(shown(item(value, { links: value }))).toContain("Spring plan");
  });

  it("says when it is an old one, and offers a document only of a text", () => {
    const note = "Made with an earlier version";
    expect(shown(item({ findings: [] }))).toContain(note);
    const audit = shown(item({ actions: [], findings: [], summary: "All well" }));
    expect(audit).toContain("All well");
    expect(audit).not.toContain(note);
    expect(audit).not.toContain("Download .docx");
    expect(shown(item(whole))).toContain("Download .docx");
    // What an audit says can be taken along as from its first window.
    const kept = shown(item({ actions: [], findings: [], summary: "All well" }, { type: "ads-plan" }));
    for (const way of ["Copy text", "Export to Google Doc", "Download .docx"]) expect(kept).toContain(way);
  });

  it("links to nothing but the web", () => {
    const page = renderToStaticMarkup(
      <RpcProvider>
        <ContentResultView item={item(whole)} onClose={() => undefined} />
      </RpcProvider>,
    );
    expect(page).not.toContain("javascript:");
    expect(page).toContain('href="https://portal.example"');
  });
});

it("writes figures and days as people read them", () => {
  expect([formatDollars(1500), formatDollars("1500"), formatShare(0.333)]).toEqual([
    `$${(1500).toLocaleString()}`,
    "",
    "33%",
  ]);
  expect([postWhen({ day: 7 }), postWhen({ day: 0 }), postWhen({ week: 1 })]).toEqual(["", "Mon", "Week 1"]);
  expect([normaliseFinding(""), normaliseFinding({ severity: "high" })]).toEqual([null, null]);
  const long = "ä€😀".repeat(20_000);
  expect(Buffer.from(base64OfText(long), "base64").toString()).toBe(long);
});
