const decoder = new TextDecoder();

/** Reads what PHP's serialize() writes. Lengths count bytes. */
export function unserializePhp(text: string): unknown {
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

  value(): unknown {
    const type = String.fromCharCode(this.bytes[this.at] ?? 0);
    this.at += 1;
    if (type === "N") {
      this.expect(";");
      return null;
    }
    this.expect(":");
    switch (type) {
      case "b":
        return this.token(";") === "1";
      case "i":
      case "d":
        return this.number(";");
      case "s":
        return this.string();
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
    const end = this.at + length;
    const text = decoder.decode(this.bytes.subarray(this.at, end));
    this.at = end;
    this.expect('"');
    this.expect(";");
    return text;
  }

  private array(): unknown {
    const pairs = this.pairs();
    const isList = pairs.every(([key], index) => key === index);
    return isList ? pairs.map(([, value]) => value) : objectOf(pairs);
  }

  private object(): unknown {
    this.token(":");
    this.expect('"');
    const name = this.token('"');
    this.expect(":");
    return objectOf([["__class", name], ...this.pairs()]);
  }

  private pairs(): [key: unknown, value: unknown][] {
    const count = this.number(":");
    this.expect("{");
    const pairs: [unknown, unknown][] = [];
    while (pairs.length < count) pairs.push([this.value(), this.value()]);
    this.expect("}");
    return pairs;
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

/** Without a prototype, a key can have any name. */
function objectOf(pairs: readonly (readonly [key: unknown, value: unknown])[]): unknown {
  const object: Record<string, unknown> = Object.create(null);
  for (const [key, value] of pairs) object[String(key)] = value;
  return object;
}
