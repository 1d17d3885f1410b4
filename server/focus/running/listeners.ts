/** A process that accepts TCP connections. */
export interface Listener {
  pid: number;
  host: string;
  port: number;
}

/** Parses the output of `ss -ltnpH`. */
export function parseSs(listing: string): Listener[] {
  return listing.split("\n").flatMap((line) => {
    const address = hostAndPortOf(line.trim().split(/\s+/)[3] ?? "");
    if (!address) return [];
    return [...line.matchAll(/pid=(\d+)/g)].map(([, pid]) => ({ pid: Number(pid), ...address }));
  });
}

/** Parses the output of `lsof -Fpn`, which lists the addresses after each process. */
export function parseLsof(listing: string): Listener[] {
  const found: Listener[] = [];
  let pid: number | null = null;
  for (const line of listing.split("\n")) {
    if (line.startsWith("p")) pid = Number(line.slice(1));
    const address = line.startsWith("n") ? hostAndPortOf(line.slice(1)) : null;
    if (address && pid !== null) found.push({ pid, ...address });
  }
  return found;
}

function hostAndPortOf(address: string): Omit<Listener, "pid"> | null {
  const [, host = "", port] = /^(.*):(\d+)$/.exec(address) ?? [];
  return port === undefined ? null : { host: host.replace(/^\[(.*)\]$/, "$1"), port: Number(port) };
}

const THIS_COMPUTER = ["0.0.0.0", "*", "::", "", "127.0.0.1"];

/** Returns the address to show to the user, and the one that we request to check for a page. */
export function addressesOf({ host, port }: Omit<Listener, "pid">): { display: string; probe: string } {
  if (THIS_COMPUTER.includes(host))
    return { display: `http://localhost:${port}/`, probe: `http://127.0.0.1:${port}/` };
  const url = `http://${host.includes(":") ? `[${host}]` : host}:${port}/`;
  return { display: url, probe: url };
}
