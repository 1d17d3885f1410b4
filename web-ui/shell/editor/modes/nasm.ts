/*
 * Colours assembly with a single flag, which is set at the start of a line and cleared by its
 * first instruction, directive or preprocessor word. Through that flag `wordStyle` can tell an
 * instruction from an operand, although both match the same pattern.
 */
import type { StreamParser } from "@codemirror/language";

interface NasmState {
  /** Whether the next word is an instruction. */
  expectsInstruction: boolean;
}

const words = (text: string) => new Set(text.split(" "));
const DIRECTIVES = words(
  "section segment global extern bits org default align alignb absolute common cpu times equ db dw dd dq dt do dy dz " +
    "resb resw resd resq rest reso resy resz incbin struc endstruc istruc iend at",
);
const SIZES = words("byte word dword qword tword oword yword zword ptr near far short strict rel abs");
const REGISTER = new RegExp(
  `^(${[
    "r([0-9]|1[0-5])[dwb]?",
    "[re]?(ax|bx|cx|dx|si|di|sp|bp|ip)",
    "[abcd][lh]|(si|di|sp|bp)l",
    "[cdefgs]s",
    "[xyz]mm([12]?[0-9]|3[0-2])",
    "k[0-7]|[cd]r[0-8]|st[0-7]?|mm[0-7]",
  ].join("|")})$`,
);
const NUMBER = /^(0x[\da-f_]+|0b[01_]+|0o[0-7_]+|\d[\da-f_]*h\b|\$\d[\da-f_]*|\d[\d_]*(\.[\d_]*)?)/i;

export const nasm: StreamParser<NasmState> = {
  name: "nasm",
  languageData: { commentTokens: { line: ";" } },
  startState: () => ({ expectsInstruction: true }),
  token(stream, state) {
    if (stream.sol()) state.expectsInstruction = true;
    if (stream.eatSpace()) return null;
    if (stream.peek() === ";") {
      stream.skipToEnd();
      return "comment";
    }
    // A backslash escapes the next character in backquotes, but not in the other two kinds of
    // quotes. An unclosed string ends with its line, because `next` is then undefined.
    const quote = stream.eat(/['"`]/);
    if (quote) {
      for (let next = stream.next(); next && next !== quote; next = stream.next()) {
        if (quote === "`" && next === "\\") stream.next();
      }
      return "string";
    }
    if (stream.match(/^%[\w$]*/)) {
      state.expectsInstruction = false;
      return "meta";
    }
    // Must come before the words, which may also start with "$": "$0ff" is a hexadecimal number.
    // Within the pattern, the form with a final "h" precedes the decimal one, otherwise "0ffh"
    // would be split after the "0".
    if (stream.match(NUMBER)) return "number";
    if (stream.match(/^[.@$?_a-z][\w.@$?#]*/i))
      return wordStyle(stream.current().toLowerCase(), state, () => stream.match(/^\s*:/, false) !== null);
    return /[[\]+\-*/,:]/.test(stream.next() ?? "") ? "operator" : null;
  },
};

function wordStyle(word: string, state: NasmState, isLabel: () => boolean): string | null {
  // Leaves the flag set, so in "again: dec ecx" the word "dec" still counts as the instruction.
  if (state.expectsInstruction && isLabel()) return "labelName";
  if (DIRECTIVES.has(word)) {
    state.expectsInstruction = false;
    return "meta";
  }
  if (state.expectsInstruction) {
    state.expectsInstruction = false;
    return "keyword";
  }
  if (REGISTER.test(word)) return "variable-2";
  return SIZES.has(word) ? "atom" : null;
}
