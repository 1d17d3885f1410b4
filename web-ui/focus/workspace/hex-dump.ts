const ROW_BYTES = 16;
const HEX_COLUMNS = 48;

/** Writes each row's offset, its bytes, and the same bytes as characters. */
export function formatHexDump(bytes: Uint8Array): string {
  const rows: string[] = [];
  for (let at = 0; at < bytes.length; at += ROW_BYTES) rows.push(row(at, bytes.subarray(at, at + ROW_BYTES)));
  return rows.join("\n");
}

function row(at: number, bytes: Uint8Array): string {
  const pairs = Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0"));
  const halves = [pairs.slice(0, 8), pairs.slice(8)].filter((half) => half.length > 0);
  const hex = halves.map((half) => half.join(" ")).join("  ");
  const letters = Array.from(bytes, (byte) => (byte >= 32 && byte < 127 ? String.fromCharCode(byte) : "."));
  return `${at.toString(16).padStart(8, "0")}  ${hex.padEnd(HEX_COLUMNS)}  |${letters.join("")}|`;
}
