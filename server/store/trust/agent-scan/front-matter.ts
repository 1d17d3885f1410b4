export interface FrontMatterEntry {
  key: string;
  text: string;
}

/** Used as the key for the whole front matter if only a complete YAML parser could find the keys in it. */
export const WHOLE_FRONT_MATTER = "(front matter)";

const FENCE = /^---[ \t]*$/;
const BLANK_OR_COMMENT = /^\s*(?:#.*)?$/s;
const NAME = /^(?:"([A-Za-z][\w-]*)"|'([A-Za-z][\w-]*)'|([A-Za-z][\w-]*))[ \t]*:(.*)$/s;
/** Matches an alias where a value can begin: after a name, a dash, a bracket or a comma, or at the start of a line. */
const ALIAS = /(?:^[ \t]*|[:?-][ \t]+|[,[{][ \t]*)\*[^\s,[\]{}]/m;

/**
 * Finds the listed keys in the front matter of a Markdown file. The agent reads it as YAML, in which a key can be
 * written in many ways. If there is anything but plain `name: value` lines, this reports the whole front matter instead
 * of interpreting it.
 */
export function readFrontMatter(text: string, listedKeys: readonly string[]): FrontMatterEntry[] {
  const lines = text.replace(/^\uFEFF/, "").split(/\r\n|\n|\r/);
  const end = lines.findIndex((line, index) => index > 0 && FENCE.test(line));
  if (!FENCE.test(lines[0] ?? "") || end === -1) return [];
  const inside = lines.slice(1, end);
  const { blocks, isPlain } = splitBlocks(inside);

  const entries = blocks
    .filter(({ key }) => listedKeys.includes(key))
    .map((block) => ({ key: block.key, text: withoutTail(block.lines).join("\n").trim() }))
    .filter((entry) => entry.text !== "");
  // Report everything if an entry contains an alias, because the text that it refers to is elsewhere in the front
  // matter.
  const isWhole = isPlain && !entries.some((entry) => ALIAS.test(entry.text));
  return isWhole ? entries : [...entries, { key: WHOLE_FRONT_MATTER, text: inside.join("\n") }];
}

interface Block {
  key: string;
  lines: string[];
}

function splitBlocks(lines: readonly string[]): { blocks: Block[]; isPlain: boolean } {
  const blocks: Block[] = [];
  let isPlain = true;
  for (const line of lines) {
    const block = blocks.at(-1);
    const name = NAME.exec(line);
    if (name) blocks.push({ key: name[1] ?? name[2] ?? name[3] ?? "", lines: [name[4] ?? ""] });
    else if (BLANK_OR_COMMENT.test(line)) block?.lines.push(line);
    else if (block && /^(?:[ \t]|-)/.test(line)) block.lines.push(line);
    else isPlain = false;
  }
  return { blocks, isPlain };
}

function withoutTail(lines: readonly string[]): string[] {
  const last = lines.findLastIndex((line) => !BLANK_OR_COMMENT.test(line));
  return lines.slice(0, last + 1);
}
