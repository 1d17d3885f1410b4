import type { Block, Turn } from "../chat/turns.js";

const CODE = /```[\s\S]*?```/g;
const ADDRESS = /https?:\/\/[^\s<>()[\]"']+/g;
/** Punctuation and Markdown characters after an address. */
const TRAILING = /[.,;:!?)\]}>'"*`]+$/;

/** The addresses by turn. A turn never changes, so each is only searched once. */
const known = new WeakMap<Turn, readonly string[]>();

/** Returns the web addresses in a conversation, starting with those of the newest turn. */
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
