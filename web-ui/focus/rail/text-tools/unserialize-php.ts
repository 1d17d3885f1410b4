/*
 * Turns PHP serialized text into JSON nodes. One Reader walks the encoded bytes with a single
 * position that its methods move forward; value reads a type letter and calls itself through pairs
 * for nested data. After the outer value, end must find no bytes left, or the text is refused.
 */
import { type JsonNode, jsonObject, jsonString, plainText } from "./json-text.js";

const decoder = new TextDecoder();

/** Reads the output of PHP's serialize(). Works on bytes, because the lengths in the text are in bytes. */
export function unserializePhp(text: string): JsonNode {
  const reader = new Reader(new TextEncoder().encode(text.trim()));
  const value = reader.value();
  reader.end();
  return value;
}

class Reader {
  private at = 0;

  constructor(private readonly bytes: Uint8Array) {}

  end(): void {
    if (this.at < this.bytes.length) this.fail();
  }

  value(): JsonNode {
    // Past the end this reads as character 0, so cut-off input fails at the next expect instead of
    // reading undefined.
    const type = String.fromCharCode(this.bytes[this.at] ?? 0);
    this.at += 1;
    if (type === "N") {
      this.expect(";");
      return { raw: "null" };
    }
    this.expect(":");
    switch (type) {
      case "b":
        return { raw: String(this.token(";") === "1") };
      case "i":
      case "d":
        return this.numeral();
      case "s":
        return jsonString(this.string());
      case "a":
        return this.array();
      case "O":
        return this.object();
      default:
        return this.fail();
    }
  }

  private string(): string {
    const length = this.number(":");
    this.expect('"');
    // Jumps by the stated byte length, so quotes inside the string are plain content. "é" needs
    // length 2.
    const end = this.at + length;
    const text = decoder.decode(this.bytes.subarray(this.at, end));
    this.at = end;
    this.expect('"');
    this.expect(";");
    return text;
  }

  private array(): JsonNode {
    const pairs = this.pairs();
    // Keys 0, 1, 2… in order make a list; other keys or gaps make an object. An empty array
    // becomes an empty list.
    const isList = pairs.every(([key], index) => key === String(index));
    return isList ? { items: pairs.map(([, value]) => value) } : jsonObject(pairs);
  }

  private object(): JsonNode {
    this.token(":");
    this.expect('"');
    const name = this.token('"');
    this.expect(":");
    return jsonObject([["__class", jsonString(name)], ...this.pairs()]);
  }

  private pairs(): [key: string, value: JsonNode][] {
    const count = this.number(":");
    this.expect("{");
    const pairs: [string, JsonNode][] = [];
    // The key must be read before the value, as both calls move the same position.
    while (pairs.length < count) pairs.push([plainText(this.value()), this.value()]);
    this.expect("}");
    return pairs;
  }

  /** Keeps the number as it is written, because parsing would change the last digits of a long one. */
  private numeral(): JsonNode {
    const written = this.token(";");
    // Accepts only what JSON can write as a number, since the text is output unchanged. INF and
    // NAN are refused.
    return /^-?(?:0|[1-9]\d*)(?:\.\d+)?(?:[eE][-+]?\d+)?$/.test(written) ? { raw: written } : this.fail();
  }

  private number(end: string): number {
    const value = Number(this.token(end));
    return Number.isNaN(value) ? this.fail() : value;
  }

  private token(end: string): string {
    const to = this.bytes.indexOf(end.charCodeAt(0), this.at);
    if (to === -1) this.fail();
    const text = decoder.decode(this.bytes.subarray(this.at, to));
    this.at = to + 1;
    return text;
  }

  private expect(character: string): void {
    if (this.bytes[this.at] !== character.charCodeAt(0)) this.fail();
    this.at += 1;
  }

  private fail(): never {
    throw new Error(`Not PHP serialized data at byte ${this.at}`);
  }
}
