const THIS_MACHINE = new Set(["localhost", "127.0.0.1", "[::1]"]);

/** Whether a token may be sent to an address: only encrypted, or to this very machine. */
export function mayCarryToken(address: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname } = new URL(address);
  return protocol === "https:" || (protocol === "http:" && THIS_MACHINE.has(hostname));
}
