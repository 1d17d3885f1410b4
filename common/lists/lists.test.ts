/*
 * Runs small exports through the parsers for keywords, addresses and numbers, and one export
 * through the whole chain from text to buckets and summary. The comparisons of parsed results
 * check only the fields that they name, so a case can leave out counts that it isn't about. Arrays
 * in them must still match in full length.
 */
import { expect, it } from "vitest";
import { parseNumberCell } from "./cells.js";
import { decodeTextFile } from "./decode-text-file.js";
import { bucketKeywords, summariseKeywordBuckets } from "./keyword-buckets.js";
import { parseKeywordExport, parseKeywordList } from "./keywords.js";
import { parseUrlList } from "./urls.js";

/**
 * Two title lines come before the header, and the second has commas although the table uses tabs.
 */
const PLANNER =
  "Keyword Stats 2026-01-01 at 10_00_00\nJanuary 1, 2025 - December 31, 2025\nKeyword\tCurrency\tAvg. monthly searches\tTop of page bid (low range)\ndesk frame\tUSD\t1,900\t1.20\n";

// The number `1200` beside `widget` shows that the first line is data, while `Clicks` beside
// `Page` leaves it a header.
it.each([
  ["Keyword\nDesk  Frame\n", { keywords: ["desk frame"], how: "plain-lines", column: null }],
  ["Keyword, Volume\nlamp,10\n", { keywords: ["lamp"], how: "header", column: "Keyword" }],
  ["widget,1200\nlamp,3\n", { keywords: ["widget", "lamp"], how: "first-column", column: null }],
  ["Page,Clicks\nlamp,3\n", { keywords: ["lamp"], how: "first-column", column: "Page" }],
  [
    'Desk Frame\n"desk  frame"\n[lamp]\n12.5%\n2025-01-01\nhttps://a.example\n\n',
    { keywords: ["desk frame", "lamp"], duplicates: 1, skipped: 3 },
  ],
  [PLANNER, { keywords: ["desk frame"], column: "Keyword", how: "header" }],
  ["מנורה\n机 高さ\nโคมไฟ\n", { keywords: ["מנורה", "机 高さ", "โคมไฟ"], skipped: 0 }],
  ["Keyword;Volumen\nstuhl;1900\n", { keywords: ["stuhl"], column: "Keyword", how: "header" }],
  ["", { keywords: [], how: "plain-lines" }],
])("finds the keywords of %j", (text, expected) => {
  expect(parseKeywordList(text)).toMatchObject(expected);
});

it("reads a keyword export after its title lines, even in UTF-16", () => {
  // The mark at the start becomes the bytes FF FE, by which `decodeTextFile` recognises the
  // encoding.
  const bytes = Buffer.from(`\uFEFF${PLANNER}`, "utf16le");
  const { rows, columns } = parseKeywordExport(decodeTextFile(bytes));
  expect(columns).toMatchObject({ volume: "Avg. monthly searches", cpc: "Top of page bid (low range)" });
  expect(rows).toMatchObject([{ keyword: "desk frame", volume: 1900, cpc: 1.2, organicPosition: null }]);
});

it("reads an export with decimal commas, and keywords in any script", () => {
  // The price `1,23` in one row is what makes the volumes `1.900` and `12.100` whole thousands.
  const text = "Keyword\tVolume\tCPC\nстол\t1.900\t1,23\n机\t12.100\t¥2\n";
  expect(parseKeywordExport(text).rows).toMatchObject([
    { keyword: "стол", volume: 1900, cpc: 1.23 },
    { keyword: "机", volume: 12_100, cpc: 2 },
  ]);
  // There is no price column here, so the position `3,4` alone has to reveal the decimal commas.
  const positions = parseKeywordExport("Query;Impressions;Position\nstuhl;1.900;3,4\n");
  expect(positions.rows).toMatchObject([{ volume: 1900, organicPosition: 3.4 }]);
});

it("sorts keywords by what a bid on them would achieve", () => {
  const head = "keyword,volume,cpc,position,commercial,branded,informational\n";
  // The rows probe the edges of the rules: a has no searches but a price, b has a price of 0, c
  // and d rank on either side of the limit, e is branded although it ranks first, f is only
  // informational, and position 0 of g means that it doesn't rank.
  const text = `${head}a,0,1.50,,yes,,\nb,5,0,,yes,,\nc,100,2,3,yes,,\nd,100,3,4,1,,\ne,9,9,1,yes,true,\nf,1,1,,,,yes\ng,10,4,0,yes,,`;
  const rows = bucketKeywords(parseKeywordExport(text).rows);
  expect(rows.map(({ bucket }) => bucket).join(" ")).toBe(
    "organic-gap no-data ranks-already bid brand informational organic-gap",
  );
  expect(rows[3]?.reason).toContain("100 searches a month at $3.00 a click");
  // The biddable rows are a, d and g, with 0 + 100 + 10 searches. Their prices are 1.5, 3 and 4,
  // so the median is 3.
  expect(summariseKeywordBuckets(rows)).toMatchObject({ total: 7, biddableVolume: 110, medianCpc: 3 });
});

// In the first case the top line is an address, so lines are kept whole, comma included. In the
// last one `/` is too short and `localhost` has no dot.
it.each([
  [
    "https://a.example/x\nhttps://a.example/x\nwords here\n/y,2025-05-01\n",
    ["https://a.example/x", "/y,2025-05-01"],
    null,
  ],
  [
    "URL,Last crawled\nhttps://a.example/p/1,2025-05-01\n/z,2025-05-02\n,\n",
    ["https://a.example/p/1", "/z"],
    "URL",
  ],
  ["Top queries,Clicks\ndesk,3\n", [], null],
  ["/\nhttps://localhost/x\n", [], null],
])("finds the addresses of %j", (text, urls, column) => {
  expect(parseUrlList(text)).toMatchObject({ urls, column });
});

it("reads numbers as people write them", () => {
  expect(["$1,900.50", " - ", "", undefined, "abc"].map(parseNumberCell)).toEqual([
    1900.5,
    null,
    null,
    null,
    null,
  ]);
});
