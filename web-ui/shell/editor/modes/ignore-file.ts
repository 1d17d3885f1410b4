import type { StreamParser } from "@codemirror/language";

/** What names files that a program passes over, such as .gitignore. */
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
