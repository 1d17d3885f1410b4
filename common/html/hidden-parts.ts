import { decodeReferences } from "./references.js";
import { attributeOf } from "./scan-html.js";

interface Tag {
  name: string;
  isClosing: boolean;
  attributes: string;
}

const setOf = (names: string) => new Set(names.split(" "));

/** These elements have no content, so a hidden one, such as a picture in a newsletter, hides no text. */
const WITHOUT_END = setOf("area base br col embed hr img input link meta param source track wbr");
const BLOCKS = setOf(
  "address article aside blockquote body center dd details dialog div dl dt fieldset figcaption figure footer form " +
    "h1 h2 h3 h4 h5 h6 header html li main menu nav ol p pre section summary ul",
);
const TABLE_PARTS = setOf("caption thead tbody tfoot tr td th");
const TABLE = setOf("table");
const ROWS = setOf("table thead tbody tfoot tr");
/** A closing tag inside one of these elements can't close an element outside of it. */
const CELLS = setOf("table caption td th template");
const LISTS = setOf("ul ol");
/** A new list entry closes the previous one even if these blocks are still open in it. */
const PLAIN = setOf("address div p");
const PARAGRAPH = setOf("p");
/** For each opening tag, the elements that it closes. */
const ENDED_BY: ReadonlyMap<string, ReadonlySet<string>> = new Map([
  ["li", setOf("li")],
  ["dt", setOf("dt dd")],
  ["dd", setOf("dt dd")],
  ["td", setOf("td th")],
  ["th", setOf("td th")],
  ["tr", setOf("tr")],
  ["a", setOf("a")],
  ["h1", setOf("h1")],
]);
/** A heading's closing tag closes a heading of any level. */
const HEADING = /^h[1-6]$/;
/** Browsers don't nest elements deeper, and searching more of them would take minutes. */
const DEEPEST = 512;

type Test = (name: string) => boolean;
const isBlock: Test = (name) => BLOCKS.has(name) || CELLS.has(name);
const isTable: Test = (name) => name === "table" || name === "template";

/**
 * Follows the tags of a page and finds what it hides by `hidden`, `display:none` or `<template>`. Elements without a
 * closing tag end where a browser ends them. Ignores style sheets.
 */
export class HiddenParts {
  private readonly open: string[] = [];
  /** The depth of the element that hides its content. Infinite if there is none. */
  private hiddenAt = Number.POSITIVE_INFINITY;

  get isHiding(): boolean {
    return this.open.length > this.hiddenAt;
  }

  /**
   * Whether text at the current position is hidden. Text in a table but outside its cells is shown above the table,
   * even if the table is hidden.
   */
  get hidesWords(): boolean {
    const depth = this.open.length - this.hiddenAt;
    return (
      depth > ROWS.size || (depth > 0 && !this.open.slice(this.hiddenAt).every((name) => ROWS.has(name)))
    );
  }

  /** Processes the next tag, and returns whether it is hidden. */
  takes(tag: Tag): boolean {
    const name = tag.name.replace(HEADING, "h1");
    // Ignore parts of a table outside a table, as browsers do.
    if (TABLE_PARTS.has(name) && this.find(TABLE, isTable) === null) return this.isHiding;
    if (tag.isClosing) {
      const isEndOfHidden = this.end(new Set([name]), boundsOfEnd(name)) === this.hiddenAt;
      if (!this.isHiding) this.hiddenAt = Number.POSITIVE_INFINITY;
      return isEndOfHidden || this.isHiding;
    }
    if (BLOCKS.has(name)) this.end(PARAGRAPH, isBlock);
    const ended = ENDED_BY.get(name);
    if (ended) this.end(ended, boundsOfStart(name));
    if (!this.isHiding) this.hiddenAt = isHidden(tag) ? this.open.length : Number.POSITIVE_INFINITY;
    if (!WITHOUT_END.has(name)) this.open.push(name);
    return this.isHiding;
  }

  /**
   * Closes the innermost open element that has one of the names, with everything in it. Returns its depth, or null if
   * none is open.
   */
  private end(names: ReadonlySet<string>, isBound: Test): number | null {
    const at = this.find(names, isBound);
    if (at !== null) this.open.length = at;
    return at;
  }

  private find(names: ReadonlySet<string>, isBound: Test): number | null {
    const last = this.open.length - 1;
    for (let at = last; at >= 0 && at > last - DEEPEST; at--) {
      const open = this.open[at] ?? "";
      if (names.has(open)) return at;
      if (isBound(open)) return null;
    }
    return null;
  }
}

/** Returns a test for the elements that a closing tag can't reach beyond. */
function boundsOfEnd(name: string): Test {
  if (TABLE_PARTS.has(name) || name === "table") return isTable;
  if (name === "li") return (open) => LISTS.has(open) || CELLS.has(open);
  return BLOCKS.has(name) ? (open) => CELLS.has(open) : isBlock;
}

function boundsOfStart(name: string): Test {
  if (TABLE_PARTS.has(name)) return isTable;
  return BLOCKS.has(name) && name !== "h1" ? (open) => isBlock(open) && !PLAIN.has(open) : isBlock;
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
