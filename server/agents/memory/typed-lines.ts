import { createHash } from "node:crypto";
import { markedLines } from "../../../common/memory/marked-lines.js";
import { outsideLine } from "../../../common/outside/words.js";
import { logFailure } from "../../lib/log.js";
import { UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { getTypedLinesPath } from "../../store/paths.js";

/**
 * A hook hands the marked lines of each submitted prompt to the team's memory, and can't see who typed them. What the
 * program types by itself is nobody's statement, so its lines are noted here, and left out once.
 */
interface TypedLines {
  /** Sums of what is about to be submitted, the latest at the end. */
  typed: string[];
  /** Sums of what cards have said already: a new start types their prompts again. */
  said: string[];
}

const MAX_LINES = 5_000;

/** What somebody of the team wrote in a text that the program types. */
export interface TeamWords {
  /** Just now. */
  fresh?: string | undefined;
  /** In a card. */
  card?: { id: string; prompt: string } | null;
}

/** To be called before the program types texts into an agent. Never fails: agents have to start. */
export async function noteTypedTexts(
  texts: readonly string[],
  { fresh = "", card }: TeamWords = {},
): Promise<void> {
  let isCardTyped = false;
  const typed = texts.flatMap((text) => {
    const [before, after] = around(text, fresh) ?? [text, ""];
    const parts = card ? around(before, card.prompt) : null;
    isCardTyped ||= parts !== null;
    return markedLines([...(parts ?? [before]), after].join("\n")).map((line) => sumOf(line));
  });
  const own = card && isCardTyped ? markedLines(card.prompt) : [];
  if (typed.length + own.length === 0) return;
  try {
    await updateJsonFile<TypedLines>(getTypedLinesPath(), (current) => {
      const { typed: earlier, said } = current ?? { typed: [], said: [] };
      const known = new Set(said);
      const again = own.filter((line) => known.has(sumOf(line, card?.id))).map((line) => sumOf(line));
      const first = own.filter((line) => !known.has(sumOf(line, card?.id)));
      return {
        typed: [...earlier, ...new Set([...typed, ...again])].slice(-MAX_LINES),
        said: [...said, ...first.map((line) => sumOf(line, card?.id))].slice(-MAX_LINES),
      };
    });
  } catch (error) {
    logFailure("memory", "could not note what the program types", error);
  }
}

/** What stands around the last place of a part; null where it is not in the text. */
function around(text: string, part: string): [string, string] | null {
  const words = part.trim();
  // The same words further up are not the person's: the team's memory stands at the head of a prompt.
  const at = words ? text.lastIndexOf(words) : -1;
  return at < 0 ? null : [text.slice(0, at), text.slice(at + words.length)];
}

/** Those of a submitted prompt's lines that a person typed. Fails when nobody can tell. */
export async function withoutTypedLines(lines: readonly string[]): Promise<string[]> {
  let left: string[] = [];
  if (lines.length === 0) return left;
  await updateJsonFile<TypedLines>(getTypedLinesPath(), (current) => {
    const typed = [...(current?.typed ?? [])];
    const found = new Set(lines.map((line) => sumOf(line)).filter((sum) => typed.includes(sum)));
    for (const sum of found) typed.splice(typed.indexOf(sum), 1);
    left = lines.filter((line) => !found.has(sumOf(line)));
    return current && found.size > 0 ? { ...current, typed } : UNCHANGED;
  });
  return left;
}

/** Terminals change blanks, and drop letters that nobody sees. The memory gives its lines back as a list. */
function sumOf(line: string, cardId = ""): string {
  const words = outsideLine(line)
    .replace(/\p{Cf}/gu, "")
    .replace(/^[-*] /, "");
  return createHash("sha256").update(`${cardId}\n${words}`).digest("base64url").slice(0, 22);
}
