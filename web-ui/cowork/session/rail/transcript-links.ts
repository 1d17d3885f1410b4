import type { Block, Turn } from "../chat/turns.js";

const CODE = /```[\s\S]*?```/g;
const ADDRESS = /https?:\/\/[^\s<>()[\]"']+/g;
/** Marks of the sentence or of Markdown around it. */
const TRAILING = /[.,;:!?)\]}>'"*`]+$/;

/** A conversation grows all the time, and what was said in it doesn't change. */
const known = new WeakMap<Turn, readonly string[]>();

/** The web addresses that were named, those of the newest turn first. */
export function transcriptLinks(turns: readonly Turn[]): string[] {
  return [...new Set(turns.toReversed().flatMap(linksOf))];
}

function linksOf(turn: Turn): readonly string[] {
  const links = known.get(turn) ?? turn.blocks.flatMap(addressesIn);
  known.set(turn, links);
  return links;
}

function addressesIn(block: Block): string[] {
  if (block.kind === "tool") return [];
  const words = block.text.replace(CODE, " ").match(ADDRESS) ?? [];
  return words.map((word) => word.replace(TRAILING, "")).filter((word) => URL.canParse(word));
}

export function withoutScheme(address: string): string {
  return address.replace(/^https?:\/\//, "");
}
