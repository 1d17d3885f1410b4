import { decodeReferences } from "./references.js";
import { attributeOf } from "./scan-html.js";

interface Tag {
  name: string;
  isClosing: boolean;
  attributes: string;
}

const setOf = (names: string) => new Set(names.split(" "));

/** They hold nothing, so they hide nothing either. Many newsletters have a hidden picture. */
const WITHOUT_END = setOf("area base br col embed hr img input link meta param source track wbr");
const BLOCKS = setOf(
  "address article aside blockquote body center dd details dialog div dl dt fieldset figcaption figure footer form " +
    "h1 h2 h3 h4 h5 h6 header html li main menu nav ol p pre section summary ul",
);
const TABLE_PARTS = setOf("table caption thead tbody tfoot tr td th");
/** What is closed in here closes nothing around it. */
const CELLS = setOf("table caption td th template");
const LISTS = setOf("ul ol dl");
/** Those that end where the next one begins. */
const NEIGHBOURS: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ["li", setOf("li")],
  ["dt", setOf("dt dd")],
  ["dd", setOf("dt dd")],
  ["td", setOf("td th")],
  ["th", setOf("td th")],
  ["tr", setOf("tr")],
]);
/** Browsers build no deeper pages, and a search through more would take minutes. */
const DEEPEST = 512;

type Test = (name: string) => boolean;
const isBlock: Test = (name) => BLOCKS.has(name) || CELLS.has(name);

/**
 * Follows the tags of a page and tells what it hides by `hidden`, `display:none` or `<template>`. What nobody has closed
 * ends where a browser ends it. Rules that stand elsewhere in the page play no part.
 */
export class HiddenParts {
  private readonly open: string[] = [];
  /** The place of the element that hides what is in it. */
  private hiddenAt = Number.POSITIVE_INFINITY;

  get isHiding(): boolean {
    return this.open.length > this.hiddenAt;
  }

  /** Takes the next tag, and gives whether it belongs to what is hidden. */
  takes(tag: Tag): boolean {
    const { name, isClosing } = tag;
    if (isClosing) {
      const at = this.end((open) => open === name, boundsOf(name));
      const isEndOfHidden = at === this.hiddenAt;
      if (!this.isHiding) this.hiddenAt = Number.POSITIVE_INFINITY;
      return isEndOfHidden || this.isHiding;
    }
    const neighbours = NEIGHBOURS.get(name);
    if (BLOCKS.has(name)) this.end((open) => open === "p", isBlock);
    if (neighbours) this.end((open) => neighbours.has(open), boundsOf(name));
    if (!this.isHiding) this.hiddenAt = isHidden(tag) ? this.open.length : Number.POSITIVE_INFINITY;
    if (!WITHOUT_END.has(name)) this.open.push(name);
    return this.isHiding;
  }

  /** Ends the innermost element of a kind, with all that stands open in it, and gives its place. */
  private end(isWanted: Test, isBound: Test): number | null {
    const last = this.open.length - 1;
    for (let at = last; at >= 0 && at > last - DEEPEST; at--) {
      const open = this.open[at] ?? "";
      if (isWanted(open)) {
        this.open.length = at;
        return at;
      }
      if (isBound(open)) return null;
    }
    return null;
  }
}

/** Beyond what a tag ends nothing. */
function boundsOf(name: string): Test {
  if (TABLE_PARTS.has(name)) return (open) => open === "table" || open === "template";
  if (name === "li" || name === "dt" || name === "dd") return (open) => LISTS.has(open) || CELLS.has(open);
  return BLOCKS.has(name) ? (open) => CELLS.has(open) : isBlock;
}

function isHidden({ name, attributes }: Tag): boolean {
  if (WITHOUT_END.has(name)) return false;
  if (name === "template") return true;
  if (!/hidden|style/i.test(attributes)) return false;
  const style = decodeReferences(attributeOf(attributes, "style") ?? "").toLowerCase();
  const displays = style.split(";").flatMap((rule) => {
    const [property = "", value = ""] = rule.split(":");
    return property.trim() === "display" ? value.replace("!important", "").trim() : [];
  });
  const display = displays.at(-1);
  return display === undefined ? attributeOf(attributes, "hidden") !== undefined : display === "none";
}
