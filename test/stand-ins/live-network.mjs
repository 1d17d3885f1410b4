// Leads names that end with ".example" to the servers of a test. Works on a lower level than everything that Node
// itself does for a connection. Programs load it with `--import`, and it reads its settings from PLENARA_TEST_NETWORK.
import dns from "node:dns";
import { syncBuiltinESMExports } from "node:module";

/**
 * `names` has a list of addresses for each lookup of a name. The last list is also used for all later lookups. `places`
 * maps an "address:port" to a port of this machine.
 */
export function leadConnections({ names, places }) {
  const looks = new Map();
  const addressesOf = (name) => {
    const lists = names[name];
    if (!lists) return null;
    const look = looks.get(name) ?? 0;
    looks.set(name, look + 1);
    return lists[Math.min(look, lists.length - 1)];
  };
  const before = { lookup: dns.lookup, ask: dns.promises.lookup };
  const notFound = (name) => Object.assign(new Error(`getaddrinfo ENOTFOUND ${name}`), { code: "ENOTFOUND" });

  dns.promises.lookup = async (name, options = {}) => {
    if (!name.endsWith(".example")) return before.ask.call(dns.promises, name, options);
    const found = (addressesOf(name) ?? []).map((address) => ({ address, family: 4 }));
    if (found.length === 0) throw notFound(name);
    return options.all ? found : found[0];
  };
  dns.lookup = (name, options, done) => {
    const callback = done ?? options;
    const asked = done ? options : {};
    dns.promises.lookup(name, typeof asked === "number" ? { family: asked } : asked).then(
      (found) => (Array.isArray(found) ? callback(null, found) : callback(null, found.address, found.family)),
      (error) => callback(error),
    );
  };
  const { prototype: resolver } = dns.promises.Resolver;
  const resolvers = { resolve4: resolver.resolve4, resolve6: resolver.resolve6 };
  resolver.resolve4 = async (name) => addressesOf(name) ?? Promise.reject(notFound(name));
  resolver.resolve6 = async (name) => Promise.reject(notFound(name));
  syncBuiltinESMExports();

  const { prototype: socket } = process.binding("tcp_wrap").TCP;
  const { connect } = socket;
  socket.connect = function (request, address, port) {
    const place = places[`${address}:${port}`];
    return connect.call(this, request, place ? "127.0.0.1" : address, place ?? port);
  };
  return () => {
    socket.connect = connect;
    Object.assign(resolver, resolvers);
    dns.lookup = before.lookup;
    dns.promises.lookup = before.ask;
    syncBuiltinESMExports();
  };
}

if (process.env.PLENARA_TEST_NETWORK) leadConnections(JSON.parse(process.env.PLENARA_TEST_NETWORK));
