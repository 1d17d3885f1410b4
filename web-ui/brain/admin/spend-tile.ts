import { isObject, parseJson } from "../../../common/json.js";
import { counted } from "../../kit/counted.js";
import { formatUsd } from "../../shell/usage/formats.js";

export interface SpendRow {
  provider: string;
  period: string;
  amount_usd: number;
  /** A time as text or in milliseconds. */
  fetched_at: string | number;
  stale?: boolean | 0 | 1;
  /** JSON text that may say where the amount is from: `source` and `invoiced_at`. */
  detail?: string | null;
}

export interface SpendTile {
  label: string;
  value: string | null;
  stale: boolean;
  hint: string;
}

const DAY_MS = 86_400_000;
const NOTE = "Real billed spend, separate from the estimated tiles and not comparable with them.";
const labels: Readonly<Record<string, string>> = {
  anthropic: "Anthropic spend",
  cloudflare: "Cloudflare spend",
};

export function isSpendRow(row: unknown): row is SpendRow {
  return isObject(row) && typeof row.provider === "string" && typeof row.amount_usd === "number";
}

const NEVER =
  "Never fetched. The provider credential may not be configured, or the first run has not happened yet.";
const missing = { pending: "Loading.", error: "Could not be read.", success: NEVER };

/**
 * Returns the tile that shows what a service has really billed. If there is no row for it, `read` says whether the rows
 * are still loading, failed to load, or were read.
 */
export function spendTile(
  row: SpendRow | undefined,
  now: number,
  provider: string,
  read: keyof typeof missing = "success",
): SpendTile {
  const name = row?.provider ?? provider;
  const label = Object.hasOwn(labels, name) ? (labels[name] ?? name) : `${name} spend`;
  if (!row) return { label, value: null, stale: true, hint: missing[read] };
  const tile = { label, value: formatUsd(row.amount_usd), stale: false };
  if (row.stale) {
    const age = Math.floor((now - new Date(row.fetched_at).getTime()) / DAY_MS);
    const ago = Number.isFinite(age) ? `${counted(age, "day")} ago` : "at an unknown time";
    const hint = `Last known figure, fetched ${ago}. The provider has not been reachable since. ${NOTE}`;
    return { ...tile, stale: true, hint };
  }
  const detail = parseJson(row.detail ?? "");
  const { source, invoiced_at: invoicedAt } = isObject(detail) ? detail : {};
  if (source === "manual") return { ...tile, hint: `Entered by hand for ${row.period}. ${NOTE}` };
  return typeof invoicedAt === "string"
    ? { ...tile, hint: `Latest invoice, invoiced ${invoicedAt.slice(0, 10)}. ${NOTE}` }
    : { ...tile, hint: `Billed for ${row.period}. ${NOTE}` };
}
