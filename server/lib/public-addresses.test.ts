/*
 * Checks that private addresses are recognized in unusual spellings, such as IPv4 addresses within
 * IPv6, and that public ones pass.
 */
import { expect, it } from "vitest";
import { assertNoPrivateAddress, hostOf } from "./public-addresses.js";

it.each([
  ["http://2130706433/", true],
  ["http://0x7f.1/", true],
  ["http://0/", true],
  ["http://[::ffff:10.0.0.1]/", true],
  ["http://[::127.0.0.1]/", true],
  ["http://[64:ff9b::192.168.0.1]/", true],
  ["http://[fec0::1]/", true],
  ["http://224.0.0.251/", true],
  ["http://[64:ff9b::93.184.215.14]/", false],
  ["http://[2606:2800::1]/", false],
  ["http://93.184.215.14/", false],
])("checks whether %s leads to this machine or its network: %s", (url, isPrivate) => {
  // `URL` has already rewritten the host here: both 2130706433 and 0x7f.1 arrive as 127.0.0.1.
  const ask = () => assertNoPrivateAddress(hostOf(new URL(url)));
  if (isPrivate) expect(ask).toThrow("a private or local address");
  else expect(ask).not.toThrow();
});
