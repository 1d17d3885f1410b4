/*
 * Colours patterns without keeping any state between lines, so "#" and "!" have a meaning in the
 * first column and are plain text elsewhere.
 */
import type { StreamParser } from "@codemirror/language";

/** Highlights files such as .gitignore, which list the files that a program ignores. */
export const ignoreFile: StreamParser<unknown> = {
  name: "ignore",
  languageData: { commentTokens: { line: "#" } },
  token(stream) {
    if (stream.sol()) {
      if (stream.peek() === "#") {
        stream.skipToEnd();
        return "comment";
      }
      if (stream.eat("!")) return "keyword";
    }
    // Takes the escaped character too, so the star in `\*` isn't coloured as a wildcard.
    if (stream.eat("\\")) {
      stream.next();
      return null;
    }
    if (stream.match(/^(\*\*?|\?)/)) return "operator";
    if (stream.eat("[")) {
      if (stream.skipTo("]")) stream.next();
      else stream.skipToEnd();
      return "operator";
    }
    stream.next();
    stream.eatWhile(/[^*?[\\]/);
    return null;
  },
};
