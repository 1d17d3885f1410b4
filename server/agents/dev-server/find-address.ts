import { withoutEnd } from "../../../common/without-end.js";

const LOCAL_HOSTS = new Set(["localhost", "127.0.0.1", "0.0.0.0", "[::1]", "[::]"]);

/**
 * Returns the web addresses in a line of output: the server's own, and a foreign one, such as a link to documentation.
 */
export function addressesIn(line: string): { local: string | null; foreign: string | null } {
  const addresses = (line.match(/https?:\/\/[^\s'"]+/g) ?? [])
    // Remove the punctuation after the address.
    .map((address) => withoutEnd(address, `),.]}'"`))
    .filter((address) => URL.canParse(address));
  const isLocal = (address: string) => LOCAL_HOSTS.has(new URL(address).hostname);
  return {
    local: addresses.find(isLocal) ?? null,
    foreign: addresses.find((address) => !isLocal(address)) ?? null,
  };
}
