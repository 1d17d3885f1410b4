/** Shortens a text to at most `maxBytes` bytes of UTF-8, without splitting a character. */
export function cutToBytes(text: string, maxBytes: number): string {
  // Only convert the beginning of the text. Every character has at least one byte, so what follows can't fit.
  const bytes = Buffer.from(text.slice(0, maxBytes + 1));
  if (bytes.length <= maxBytes) return text;
  let end = maxBytes;
  while (end > 0 && isContinuation(bytes[end])) end -= 1;
  return bytes.toString("utf8", 0, end);
}

const isContinuation = (byte = 0) => (byte & 0xc0) === 0x80;
