import type { StreamParser } from "@codemirror/language";

/** The rows of a binary file: where they begin, their bytes, and the same as letters. */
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
