/*
 * Colours a makefile with one fact carried from line to line: whether a rule is open, which makes
 * an indented line a recipe. For other lines, `firstToken` derives the kind from how they start,
 * and the flags then send the rest through the branch for targets or for plain text. Blank lines
 * and comment lines leave the rule open.
 */
import type { StreamParser, StringStream } from "@codemirror/language";

interface MakefileState {
  isInRule: boolean;
  isRecipe: boolean;
  isFirst: boolean;
  isInTargets: boolean;
}

const DIRECTIVE =
  /^-?(include|sinclude|ifeq|ifneq|ifdef|ifndef|else|endif|define|endef|export|unexport|override|vpath)(?![\w-])/;
const ASSIGNMENT = /^[^\s:=#?+!]+(?=\s*(::?:?=|\?=|\+=|!=|=))/;
const RULE = /^[^:=#]+::?(?!=)/;

export const makefile: StreamParser<MakefileState> = {
  name: "makefile",
  languageData: { commentTokens: { line: "#" } },
  startState: () => ({ isInRule: false, isRecipe: false, isFirst: true, isInTargets: false }),
  token(stream, state) {
    if (stream.sol()) {
      // Leaves out `isInRule`, because the check below needs its value from the lines before.
      Object.assign(state, { isRecipe: false, isFirst: true, isInTargets: false });
      if (state.isInRule && stream.match(/^\t+/)) {
        state.isRecipe = true;
        return null;
      }
      // Marks spaces at the start of a recipe as a mistake, because recipes must be indented with a tab.
      if (state.isInRule && stream.match(/^[ \t]+(?=\S)/)) {
        state.isRecipe = true;
        return "invalid";
      }
    }
    if (stream.eatSpace()) return null;
    if (stream.peek() === "#") {
      stream.skipToEnd();
      return "comment";
    }
    if (stream.peek() === "$") {
      state.isFirst = false;
      skipReference(stream);
      return "variable-2";
    }
    if (state.isRecipe) {
      stream.next();
      stream.eatWhile(/[^$#\s]/);
      return null;
    }
    if (state.isFirst) {
      state.isFirst = false;
      const token = firstToken(stream, state);
      if (token) return token;
    }
    if (state.isInTargets) {
      if (stream.match(/^::?/)) {
        state.isInTargets = false;
        return "operator";
      }
      const target = stream.match(/^[^\s:$#]+/);
      // In ".PHONY: all", ".PHONY" is an atom. After the colon `isInTargets` is false, so "all"
      // stays plain.
      if (target) return /^\.[A-Z_]+$/.test(stream.current()) ? "atom" : "labelName";
    }
    if (stream.match(/^(::?:?=|\?=|\+=|!=|=)/)) return "operator";
    // Takes one character unconditionally, because `eatWhile` stops at a lone ":" and CodeMirror
    // throws if a token doesn't advance.
    stream.next();
    stream.eatWhile(/[^$#\s:=]/);
    return null;
  },
};

/** Highlights the start of a line, and derives from it what kind of line it is. */
function firstToken(stream: StringStream, state: MakefileState): string | null {
  if (stream.match(DIRECTIVE)) {
    state.isInRule = false;
    return "keyword";
  }
  if (stream.match(ASSIGNMENT)) {
    state.isInRule = false;
    return "def";
  }
  // Only looks ahead, so that the targets are still there for `token` to colour one by one.
  state.isInRule = stream.match(RULE, false) !== null;
  state.isInTargets = state.isInRule;
  return null;
}

/** Skips "$@", or "$(…)" with everything that is nested in it. */
function skipReference(stream: StringStream): void {
  stream.next();
  const open = stream.next();
  const close = open === "(" ? ")" : open === "{" ? "}" : null;
  if (!close) return;
  // In "$(dir $(X))" the depth goes 1, 2, 1, 0. An unclosed reference ends with its line.
  for (let depth = 1; depth > 0 && !stream.eol(); ) {
    const next = stream.next();
    if (next === open) depth += 1;
    else if (next === close) depth -= 1;
  }
}
