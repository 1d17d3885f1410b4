/*
 * Defines the questions of an outreach batch and reads the pasted list of websites. Each piece of
 * the list becomes a prospect, a rejected line or a duplicate, and empty pieces vanish. The slug
 * made from the host decides what counts as the same prospect and also forms the preview address,
 * while the host forms the card title. Nothing here keeps state or reaches the network.
 */
import { domainToUnicode } from "node:url";
import { slugOfName } from "../../../common/slug.js";
import { withoutEnd, withoutTrailingSlashes } from "../../../common/without-end.js";

/** What the user answers before a batch can be created. */
export interface OutreachInput {
  /** The addresses of the prospects' websites, one per line. */
  prospects: string;
  sender: string;
  mailbox: string;
  credibilityHook: string;
  previewHost: string;
  disclaimer: string;
}

export interface OutreachQuestion {
  /**
   * Typed as a key of the input, so missingAnswers can look up the answer directly and a misspelt
   * key doesn't compile.
   */
  key: keyof OutreachInput;
  label: string;
  ask: string;
}

/**
 * The order is kept by missingAnswers, so it is also the order of the labels in the error of
 * createBatch.
 */
export const OUTREACH_QUESTIONS: readonly OutreachQuestion[] = [
  {
    key: "prospects",
    label: "Prospects",
    ask: "Which URLs is this batch for? One opportunity per line.",
  },
  {
    key: "sender",
    label: "Sender",
    ask: "Who signs every email — name, title, direct line, email address, street address?",
  },
  { key: "mailbox", label: "Mailbox", ask: "Which email account are the drafts created in?" },
  {
    key: "credibilityHook",
    label: "Credibility hook",
    ask: "What is the one TRUE sentence explaining why a stranger built them a website for nothing?",
  },
  {
    key: "previewHost",
    label: "Preview host",
    ask: "Where do rebuilt sites publish? It has to be reachable without a login.",
  },
  {
    key: "disclaimer",
    label: "Disclaimer",
    ask: "What provenance line goes in every email footer and on every published page?",
  },
];

export function missingAnswers(input: OutreachInput): OutreachQuestion[] {
  // An answer of nothing but spaces counts as missing.
  return OUTREACH_QUESTIONS.filter(({ key }) => !input[key].trim());
}

export interface Prospect {
  url: string;
  /** Without "www.". */
  host: string;
  slug: string;
}

export interface ProspectList {
  prospects: Prospect[];
  rejected: { line: string; reason: "not a URL" | "no domain" }[];
  duplicates: string[];
}

export function parseProspects(text: string): ProspectList {
  const list: ProspectList = { prospects: [], rejected: [], duplicates: [] };
  const seen = new Set<string>();
  for (const piece of text.split(/[\n,]/)) {
    // Trimming also removes the CR of Windows line ends. Punctuation from running text goes too:
    // "baker.example." becomes "baker.example".
    const line = withoutEnd(piece.trim(), ".,;");
    if (!line) continue;
    // A bare domain can't be parsed as a URL, so it gets a scheme. An existing http scheme is
    // kept.
    const address = /^https?:\/\//i.test(line) ? line : `https://${line}`;
    // Checked first because the URL constructor throws, and one bad line would then stop the whole
    // list.
    if (!URL.canParse(address)) {
      list.rejected.push({ line, reason: "not a URL" });
      continue;
    }
    const { href, hostname } = new URL(address);
    if (!hostname.includes(".")) {
      list.rejected.push({ line, reason: "no domain" });
      continue;
    }
    // Convert the host to the form that its owner uses, with umlauts.
    const host = domainToUnicode(hostname).replace(/^www\./i, "");
    const slug = prospectSlug(host);
    // The first address of a prospect wins. A later one is listed as it was typed, so the user can
    // find it in the list.
    if (seen.has(slug)) list.duplicates.push(line);
    else list.prospects.push({ url: href.replace(/\/$/, ""), host, slug });
    seen.add(slug);
  }
  return list;
}

/**
 * Returns a short name for a prospect. Leaves out the top-level domain, because "baker.com" and "baker.net" count as
 * one prospect.
 */
export function prospectSlug(host: string): string {
  // Removes only the last label: "baker.example" gives "baker", but "baker.co.uk" still has
  // "baker.co" when it reaches slugOfName.
  return slugOfName(host.replace(/^www\./i, "").replace(/\.[a-z]+$/i, ""));
}

/** Returns a warning if the batch is empty or too large. Empty if its size is fine. */
export function batchSizeWarning(count: number): string {
  if (count === 0) return "No usable prospects in that list.";
  // The larger limit must be tested first, or 13 would get the milder text. Sizes from 10 to 12
  // get the mild warning, and 1 to 9 none.
  if (count > 12) {
    return `${count} prospects. Past about twelve the publish and verify sweeps time out — split this into batches of nine or so.`;
  }
  if (count > 9) {
    return `${count} prospects. Nine is the comfortable batch; this will work but the sweeps will be slower.`;
  }
  return "";
}

export function outreachCardTitle({ host }: Pick<Prospect, "host">): string {
  // Also the key by which createBatch finds existing cards. With another format, cards under the
  // old title would no longer be recognised.
  return `${host} · outreach`;
}

export function previewUrl(previewHost: string, { slug }: Pick<Prospect, "slug">): string {
  return `${withoutTrailingSlashes(previewHost)}/${slug}/v1/`;
}
