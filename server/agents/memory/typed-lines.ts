import { createHash } from "node:crypto";
import { markedLines } from "../../../common/memory/marked-lines.js";
import { outsideLine } from "../../../common/outside/words.js";
import { logFailure } from "../../lib/log.js";
import { UNCHANGED, updateJsonFile } from "../../store/json-file.js";
import { getTypedLinesPath } from "../../store/paths.js";

/**
 * Lines that Plenara types into agents by itself. A hook sends lines such as "remember: …" from each submitted prompt
 * to the team's memory, but can't see who typed them. Lines that are recorded here are skipped once, because nobody in
 * the team wrote them.
 */
interface TypedLines {
  /** Checksums of lines that are about to be submitted, the latest at the end. */
  typed: string[];
  /**
   * Checksums of the cards' lines that the memory already has. They mustn't be added again when a restart types the
   * same prompts.
   */
  said: string[];
}

const MAX_LINES = 5_000;

/** The parts of a text that team members wrote, if Plenara types that text into an agent. */
export interface TeamWords {
  /** What a team member has just written for the agent. */
  fresh?: string | undefined;
  /** A card whose prompt a team member wrote. */
  card?: { id: string; prompt: string } | null;
}

/**
 * Records the lines of texts that Plenara is about to type into an agent, so that they don't count as a person's words.
 * Never throws, because agents must start.
 */
export async function noteTypedTexts(
  texts: readonly string[],
  { fresh = "", card }: TeamWords = {},
): Promise<void> {
  let isCardTyped = false;
  const typed = texts.flatMap((text) => {
    const [before, after] = splitAround(text, fresh) ?? [text, ""];
    const parts = card ? splitAround(before, card.prompt) : null;
    isCardTyped ||= parts !== null;
    return markedLines([...(parts ?? [before]), after].join("\n")).map((line) => checksumOf(line));
  });
  const own = card && isCardTyped ? markedLines(card.prompt) : [];
  if (typed.length + own.length === 0) return;
  try {
    await updateJsonFile<TypedLines>(getTypedLinesPath(), (current) => {
      const { typed: earlier, said } = current ?? { typed: [], said: [] };
      const known = new Set(said);
      const again = own
        .filter((line) => known.has(checksumOf(line, card?.id)))
        .map((line) => checksumOf(line));
      const first = own.filter((line) => !known.has(checksumOf(line, card?.id)));
      return {
        typed: [...earlier, ...new Set([...typed, ...again])].slice(-MAX_LINES),
        said: [...said, ...first.map((line) => checksumOf(line, card?.id))].slice(-MAX_LINES),
      };
    });
  } catch (error) {
    logFailure("memory", "could not note what the program types", error);
  }
}

/** Returns the text before and after the last occurrence of `part`. Null if there is none. */
function splitAround(text: string, part: string): [string, string] | null {
  const words = part.trim();
  // Search for the last occurrence. Earlier ones may come from the team's memory, which is at the start of a prompt.
  const at = words ? text.lastIndexOf(words) : -1;
  return at < 0 ? null : [text.slice(0, at), text.slice(at + words.length)];
}

/** Returns the lines of a submitted prompt that a person typed. Throws if that can't be determined. */
export async function withoutTypedLines(lines: readonly string[]): Promise<string[]> {
  let left: string[] = [];
  if (lines.length === 0) return left;
  await updateJsonFile<TypedLines>(getTypedLinesPath(), (current) => {
    const typed = [...(current?.typed ?? [])];
    const found = new Set(lines.map((line) => checksumOf(line)).filter((sum) => typed.includes(sum)));
    for (const sum of found) typed.splice(typed.indexOf(sum), 1);
    left = lines.filter((line) => !found.has(checksumOf(line)));
    return current && found.size > 0 ? { ...current, typed } : UNCHANGED;
  });
  return left;
}

/**
 * Returns a line's checksum. Ignores spaces and invisible characters, which terminals change, and the list marks that
 * the memory adds.
 */
function checksumOf(line: string, cardId = ""): string {
  const words = outsideLine(line)
    .replace(/\p{Cf}/gu, "")
    .replace(/^[-*] /, "");
  return createHash("sha256").update(`${cardId}\n${words}`).digest("base64url").slice(0, 22);
}
