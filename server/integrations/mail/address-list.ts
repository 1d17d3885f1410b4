export interface Address {
  /** Empty if there is none. */
  name: string;
  /** In lower case. */
  email: string;
}

/** Returns the people in a header such as `To`. Leaves out what isn't an address. */
export function parseAddressList(text: string): Address[] {
  return splitAddressList(text).flatMap((piece) => {
    const { name, address } = addressPiece(piece);
    const email = address.toLowerCase();
    return /^[^\s@<>"]+@[^\s@<>"]+$/.test(email) ? [{ name, email }] : [];
  });
}

/** Splits at commas, but not in a quoted name or between angle brackets. */
export function splitAddressList(text: string): string[] {
  const pieces: string[] = [];
  let start = 0;
  let isQuoted = false;
  let isBracketed = false;
  // Check one character at a time, because a regular expression takes ten times as long in a long header.
  for (let at = 0; at < text.length; at++) {
    const character = text[at];
    if (character === '"') isQuoted = !isQuoted;
    else if (isQuoted) continue;
    else if (character === "<" || character === ">") isBracketed = character === "<";
    else if (character === "," && !isBracketed) {
      pieces.push(text.slice(start, at));
      start = at + 1;
    }
  }
  return [...pieces, text.slice(start)].map((each) => each.trim()).filter(Boolean);
}

/** Splits `"Müller, Zoë" <z@client.example>` into name and address. Without brackets, everything is the address. */
export function addressPiece(piece: string): { name: string; address: string } {
  const begin = piece.lastIndexOf("<");
  if (begin === -1 || !piece.trimEnd().endsWith(">")) return { name: "", address: piece.trim() };
  const name = piece.slice(0, begin).trim();
  const bare = name.length > 1 && name.startsWith('"') && name.endsWith('"') ? name.slice(1, -1) : name;
  return {
    name: bare.trim(),
    address: piece
      .trimEnd()
      .slice(begin + 1, -1)
      .trim(),
  };
}

export function domainOf(email: string): string {
  return email.slice(email.lastIndexOf("@") + 1);
}
