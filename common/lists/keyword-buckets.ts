/*
 * Sorts keywords by what a paid bid on them would achieve, and adds up the result. Each row goes
 * through a chain of rules, where the first match sets both the bucket and the reason that the
 * user reads. The summary relies on those buckets, so it has to run second. Neither step changes
 * the rows that it gets.
 */
import type { KeywordRow } from "./keywords.js";

export const KEYWORD_BUCKETS = [
  "brand",
  "no-data",
  "ranks-already",
  "bid",
  "organic-gap",
  "informational",
] as const;

export type KeywordBucket = (typeof KEYWORD_BUCKETS)[number];

export interface BucketedKeyword extends KeywordRow {
  bucket: KeywordBucket;
  /** Tells the user why the keyword is in this bucket. */
  reason: string;
}

export interface KeywordBucketSummary {
  total: number;
  counts: Record<KeywordBucket, number>;
  /** The monthly searches for keywords that are worth a bid. */
  biddableVolume: number;
  medianCpc: number | null;
}

/** If the site ranks this high, most of the paid clicks would have come anyway. */
const RANKS_WELL = 3;

export function bucketKeywords(rows: readonly KeywordRow[]): BucketedKeyword[] {
  return rows.map((row) => {
    const [bucket, reason] = judge(row);
    return { ...row, bucket, reason };
  });
}

/**
 * The order of the rules matters: a branded keyword with commercial intent that already ranks
 * first ends in `brand`, because the later rules don't see it.
 */
function judge({ volume, cpc, organicPosition, intent }: KeywordRow): [KeywordBucket, string] {
  if (intent.branded) {
    const reason =
      "Brand term. Its own campaign at its own budget — mixed into a generic one it hides how everything else is doing, and it is bought at a worse price.";
    return ["brand", reason];
  }
  // A keyword that is both informational and commercial goes on to the next rules. An export
  // without intent columns has all flags false, so all its keywords stop here.
  if (!intent.commercial && !intent.transactional) {
    return [
      "informational",
      intent.informational
        ? "Informational only: somebody reading, not somebody buying."
        : "No commercial or transactional intent recorded.",
    ];
  }
  // A volume of 0 counts as data, but a price of 0 doesn't: 0 searches at 1.50 pass, while 5
  // searches at 0 stop here.
  if (volume === null || cpc === null || cpc <= 0) {
    return ["no-data", "No volume or bid estimate in the export, so there is nothing to judge it on yet."];
  }
  const demand = `${volume.toLocaleString()} searches a month at $${cpc.toFixed(2)} a click, commercial intent`;
  if (organicPosition === null || organicPosition <= 0) {
    const gap = `${demand}, and the site does not rank for it at all. This is the traffic paid exists to reach. Confirm the page it should land on before it goes live.`;
    return ["organic-gap", gap];
  }
  // Position 3 gives `ranks-already`, while an average position of 3.4 gives `bid`.
  return organicPosition <= RANKS_WELL
    ? [
        "ranks-already",
        `Already ranks #${organicPosition} organically. Paid still buys incremental clicks and controls the message, but paying for traffic you already get is a deliberate choice.`,
      ]
    : [
        "bid",
        `${demand}, ranking #${organicPosition} organically — paid lifts a page already earning its place.`,
      ];
}

export function summariseKeywordBuckets(rows: readonly BucketedKeyword[]): KeywordBucketSummary {
  const count = (bucket: KeywordBucket) => rows.filter((row) => row.bucket === bucket).length;
  const biddable = rows.filter(({ bucket }) => bucket === "bid" || bucket === "organic-gap");
  // `flatMap` builds a new array, so sorting leaves the rows alone. Prices of 4, 1.5 and 3 become
  // 1.5, 3 and 4, and index 1 gives a median of 3. For an even number of prices, the higher of the
  // middle two is taken. Without prices the median is null.
  const prices = biddable.flatMap(({ cpc }) => (cpc !== null && cpc > 0 ? [cpc] : [])).sort((a, b) => a - b);
  return {
    total: rows.length,
    counts: {
      brand: count("brand"),
      "no-data": count("no-data"),
      "ranks-already": count("ranks-already"),
      bid: count("bid"),
      "organic-gap": count("organic-gap"),
      informational: count("informational"),
    },
    biddableVolume: biddable.reduce((sum, { volume }) => sum + (volume ?? 0), 0),
    medianCpc: prices[Math.floor(prices.length / 2)] ?? null,
  };
}
