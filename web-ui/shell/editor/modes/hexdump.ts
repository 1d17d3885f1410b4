import type { StreamParser } from "@codemirror/language";

/** Highlights the rows of a binary file: their offset, their bytes, and the same bytes as characters. */
export const hexdump: StreamParser<unknown> = {
  name: "hexdump",
  token(stream) {
    if (stream.sol() && stream.match(/^[\da-f]{8}/i)) return "meta";
    if (stream.eatSpace()) return null;
    if (stream.peek() === "|") {
      stream.skipToEnd();
      return "string";
    }
    if (stream.match("00")) return "comment";
    if (stream.match(/^[\da-f]{2}/i)) return "number";
    stream.next();
    return null;
  },
};
