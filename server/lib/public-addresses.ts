import dns, { type LookupAddress } from "node:dns";
import { BlockList, isIP, type LookupFunction } from "node:net";

/** Ranges that lead to this machine or its network. */
const BLOCKED_ADDRESS_RANGES = [
  ["127.0.0.0", 8],
  ["10.0.0.0", 8],
  ["172.16.0.0", 12],
  ["192.168.0.0", 16],
  ["169.254.0.0", 16],
  ["100.64.0.0", 10],
  ["0.0.0.0", 8],
  ["224.0.0.0", 4],
  ["255.255.255.255", 32],
  ["::", 128],
  ["::1", 128],
  ["fc00::", 7],
  ["fe80::", 10],
  ["fec0::", 10],
  ["ff00::", 8],
] as const;

/** Prefixes that turn an IPv4 address into an IPv6 address that leads to the same machine. */
const TRANSLATED = ["::", "::ffff:0:", "64:ff9b::"] as const;

const blocked = new BlockList();
for (const [network, prefix] of BLOCKED_ADDRESS_RANGES) {
  const isOld = isIP(network) === 4;
  blocked.addSubnet(network, prefix, isOld ? "ipv4" : "ipv6");
  if (isOld) for (const before of TRANSLATED) blocked.addSubnet(before + network, 96 + prefix, "ipv6");
}

/** Thrown instead of connecting to a host that leads to this machine or its network. */
export class PrivateAddressError extends Error {
  override name = "PrivateAddressError";

  constructor(host: string, address: string) {
    super(`was not fetched: ${host} resolves to ${address}, a private or local address`);
  }
}

function assertPublic(host: string, addresses: readonly string[]): void {
  const address = addresses.find(isPrivate);
  if (address !== undefined) throw new PrivateAddressError(host, address);
}

/**
 * Throws if a host is written as a private IP address. `lookUpPublic` can't check that, because an IP address isn't
 * looked up.
 */
export function assertNoPrivateAddress(host: string): void {
  if (isIP(host)) assertPublic(host, [host]);
}

function isPrivate(address: string): boolean {
  const [plain = ""] = address.split("%", 1);
  return blocked.check(plain, isIP(plain) === 6 ? "ipv6" : "ipv4");
}

/** Returns an address's host as connections need it: without the brackets of IPv6. */
export function hostOf(url: URL): string {
  return url.hostname.replace(/^\[|\]$/g, "");
}

/**
 * Looks up a name for a new connection, and rejects private addresses. The connection uses exactly the addresses that
 * were checked, because a second lookup could return others.
 */
export const lookUpPublic: LookupFunction = (host, options, done) => {
  dns.promises
    .lookup(host, { ...options, all: true })
    .then((found: LookupAddress[]) => {
      assertPublic(
        host,
        found.map(({ address }) => address),
      );
      const [first] = found;
      if (options.all) done(null, found);
      else if (first) done(null, first.address, first.family);
      else throw new Error(`${host} has no address`);
    })
    .catch((error: Error) => done(error, options.all ? [] : ""));
};

const DNS_LIMIT_MS = 5_000;

/** Asks the DNS servers for a name's addresses, and ignores this machine's own hosts file. Empty if there are none. */
export async function resolvePublic(name: string): Promise<string[]> {
  const resolver = new dns.promises.Resolver({ timeout: DNS_LIMIT_MS, tries: 2 });
  const families = [resolver.resolve4(name), resolver.resolve6(name)];
  return (await Promise.all(families.map((family) => family.catch(() => [])))).flat();
}
