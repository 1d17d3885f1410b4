import type { Turn } from "../../transcript/parse-transcript.js";
import { cutToBytes } from "./cut-bytes.js";

const OMISSION = "The middle of this session was left out to keep it readable.\n\n";
const CUT = " …\n\n";

const OMISSION_BYTES = Buffer.byteLength(OMISSION);
const CUT_BYTES = Buffer.byteLength(CUT);

/**
 * Matches whitespace and control characters. Some program may treat any of them as a line break, so a "#" after it
 * could start a heading.
 */
const GAP = "[\\s\\u0000-\\u001f\\u007f\\u0085\\u2028\\u2029]";
const HEADINGS = new RegExp(`(^|${GAP})#`, "g");
const GAPS = new RegExp(`${GAP}+`, "g");

/** Replaces each run of white space and control characters with a space, because any of them could start a new line. */
export const onOneLine = (text: string): string => text.replace(GAPS, " ");

/** Writes a turn as Markdown. Escapes headings in the messages, so that only the speakers are headings. */
export function renderTurn({ role, blocks }: Turn): string {
  const parts = blocks.map((block) =>
    block.kind === "text" ? block.text.replace(HEADINGS, "$1\\#") : `- Tool: ${onOneLine(block.label)}`,
  );
  return `${[role === "user" ? "## Person" : "## Agent", ...parts].join("\n\n")}\n\n`;
}

interface Part {
  text: string;
  bytes: number;
}

/** Collects the turns of a conversation. If they are too long, keeps only the beginning and the end. */
export class SessionDigest {
  private readonly maxBytes: number;
  private readonly half: number;
  private readonly head: string[] = [];
  private headBytes = 0;
  private isHeadClosed = false;
  /**
   * The turns at the end of the conversation. Those before index `first` no longer count, and are removed a thousand at
   * a time, because removing each one would be slow.
   */
  private tail: Part[] = [];
  private first = 0;
  private tailBytes = 0;
  private isCut = false;

  constructor(maxBytes: number) {
    this.maxBytes = maxBytes;
    this.half = Math.floor(maxBytes / 2);
  }

  add(turn: string): void {
    const part = this.shortened(turn);
    if (!this.isHeadClosed && this.headBytes + part.bytes <= this.half) {
      this.head.push(part.text);
      this.headBytes += part.bytes;
      return;
    }
    this.isHeadClosed = true;
    this.tail.push(part);
    this.tailBytes += part.bytes;
    this.trimTail(this.maxBytes);
  }

  text(): string {
    if (this.isCut) this.trimTail(this.maxBytes - OMISSION_BYTES);
    const tail = this.tail.slice(this.first).map(({ text }) => text);
    return [...this.head, ...(this.isCut ? [OMISSION] : []), ...tail].join("");
  }

  private shortened(text: string): Part {
    const room = this.half - OMISSION_BYTES;
    const bytes = Buffer.byteLength(text);
    if (bytes <= room) return { text, bytes };
    const cut = cutToBytes(text, room - CUT_BYTES) + CUT;
    return { text: cut, bytes: Buffer.byteLength(cut) };
  }

  private trimTail(maxBytes: number): void {
    while (this.headBytes + this.tailBytes > maxBytes && this.first < this.tail.length) {
      this.tailBytes -= this.tail[this.first]?.bytes ?? 0;
      this.first += 1;
      this.isCut = true;
    }
    if (this.first < 1_000) return;
    this.tail = this.tail.slice(this.first);
    this.first = 0;
  }
}
