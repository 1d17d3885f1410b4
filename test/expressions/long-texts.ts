/** A part of a regular expression. `source` is its text without the quantifier. */
interface Piece {
  source: string;
  min: number;
  max: number;
  /** Set for a group. */
  alternatives?: Piece[][];
}

/** Characters that most expressions treat differently, in addition to those that the expression contains. */
const CHARACTERS = [..." \n\ta0/<\"'-_.:\u0000"];
const UNITS_OF_EACH = 8;

/**
 * Returns functions that make texts of at least the given length. If an expression can search the same text again and
 * again, these texts make it do that.
 */
export function longTexts({ source, flags }: RegExp): ((length: number) => string)[] {
  const named = [...source.matchAll(/\\u\{([0-9a-f]+)\}|\\[ux]([0-9a-f]{2,4})|\\?([^\\])/gi)].map(
    ([, point, code, character = ""]) =>
      point || code ? String.fromCodePoint(Number.parseInt(point ?? code ?? "", 16)) : character,
  );
  const known = [...new Set([...named, ...CHARACTERS])];
  const texts = new Map<string, (length: number) => string>();

  const fits = (piece: Piece, text: string) => {
    try {
      return new RegExp(`^(?:${piece.source})$`, flags.replace(/[gy]/g, "")).test(text);
    } catch {
      // The part refers to a group outside of it.
      return false;
    }
  };
  /** Returns texts that match the part, each once. If `isFull`, they contain the optional parts too. */
  const samples = (piece: Piece, isFull: boolean): string[] => {
    if (!piece.alternatives) return known.filter((character) => fits(piece, character));
    return piece.alternatives.map((pieces) => sampleOf(pieces, isFull));
  };
  const sampleOf = (pieces: Piece[], isFull: boolean): string =>
    pieces
      .map((piece) => {
        const times = isFull && piece.max > 0 ? Math.max(1, piece.min) : piece.min;
        return times > 0 ? (samples(piece, isFull)[0] ?? "").repeat(Math.min(times, 50)) : "";
      })
      .join("");

  const visit = (pieces: Piece[], before: string) => {
    pieces.forEach((piece, index) => {
      const start = before + sampleOf(pieces.slice(0, index), false);
      for (const inner of piece.alternatives ?? []) visit(inner, start);
      if (piece.max < Number.POSITIVE_INFINITY) return;
      const units = new Set([...samples(piece, false), ...samples(piece, true)].filter(Boolean));
      const misfit = known.find((character) => !fits(piece, character)) ?? "";
      for (const unit of [...units].slice(0, UNITS_OF_EACH)) {
        const add = (begin: string, part: string, end: string) => {
          // The time depends on how many positions a match can start at, not only on the length. So repeat a long part
          // more often than the length requires.
          const text = (length: number) =>
            begin + part.repeat(Math.ceil(length / Math.sqrt(part.length))) + end;
          texts.set(begin + part.repeat(3) + end, text);
        };
        add(start, unit, misfit);
        add("", start + unit, misfit);
        // Also end without the character that doesn't match here, because it may match what comes next in the
        // expression.
        add("", start + unit, "");
        add("", unit, misfit);
        // For expressions where one alternative matches at the start and another one at the end.
        add(misfit, unit, misfit);
      }
    });
  };
  for (const pieces of parseExpression(source)) visit(pieces, "");
  return [...texts.values()];
}

/**
 * Returns the alternatives of an expression. Doesn't support flags that change the syntax, because this project uses
 * none.
 */
function parseExpression(source: string): Piece[][] {
  let at = 0;
  const take = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at;
    const found = pattern.exec(source);
    if (found) at = pattern.lastIndex;
    return found;
  };
  const alternatives = (): Piece[][] => {
    const all: Piece[][] = [[]];
    while (at < source.length && source[at] !== ")") {
      if (take(/\|/y)) all.push([]);
      else if (!take(/\^|\$|\\b|\\B/y)) all.at(-1)?.push(piece());
    }
    return all;
  };
  const piece = (): Piece => {
    const start = at;
    const opening = take(/\((?:\?(?:[:=!]|<[=!]|<\w+>))?/y)?.[0];
    const inner = opening ? alternatives() : undefined;
    if (opening) at += 1;
    else take(/\[(?:\\.|[^\]\\])*\]|\\u\{\w+\}|\\u\w{4}|\\x\w\w|\\[pPk](?:\{[^}]*\}|<\w+>)|\\.|./suy);
    const written = source.slice(start, at);
    const [, sign, min = "", more, max = ""] = take(/(?:([*+?])|\{(\d+)(,?)(\d*)\})\??/y) ?? [];
    const [least, most] = sign
      ? [sign === "+" ? 1 : 0, sign === "?" ? 1 : Number.POSITIVE_INFINITY]
      : min
        ? [Number(min), max ? Number(max) : more ? Number.POSITIVE_INFINITY : Number(min)]
        : [1, 1];
    // A negative lookaround adds no text. The text for a lookahead comes with the parts that follow it.
    const isLook = opening !== undefined && /[=!]$/.test(opening) && opening !== "(?<=";
    return {
      source: written,
      min: isLook ? 0 : least,
      max: isLook ? 0 : most,
      ...(inner && { alternatives: inner }),
    };
  };
  return alternatives();
}
