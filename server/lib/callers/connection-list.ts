import { openSync, read } from "node:fs";
import { promisify } from "node:util";
import { KeyedQueue } from "../keyed-queue.js";

/** One end of a connection, as the system lists it. */
export interface ListedEnd {
  account: number;
  /** Whether a process still has this end of the connection. If not, the system lists root as the account. */
  hasOwner: boolean;
  isEstablished: boolean;
}

/** "tcp6" has the connections that were opened for IPv6, even if they lead to an IPv4 address. */
export type ListName = "tcp" | "tcp6";

export interface Address {
  host: string;
  port: number;
}

type Found = ReadonlyMap<string, ListedEnd>;

/** Finds ends by their `endKey`. Reads the list again each time. */
export type FindEnds = (...keys: readonly string[]) => Promise<Found>;

const ESTABLISHED = "01";
/**
 * Matches a line of the list: its number, both addresses, the state, queues, timers, the account, a timeout and the
 * inode.
 */
const LINE = /^ *\d+: (\S+ \S+) (\S+) \S+ \S+ \S+ +(\d+) +\d+ (\d+)/;
/** The system returns no more than this at once. */
const PIECE_BYTES = 4_096;

const readAt = promisify(read);

/**
 * Opens the system's list of connections. Null if there is none. The file stays open, because the server must be able
 * to read it even if its callers have used up all files that it may open.
 */
export function openList(name: ListName): FindEnds | null {
  let file: number;
  try {
    file = openSync(`/proc/net/${name}`, "r");
  } catch {
    return null;
  }
  return findTogether(async function* () {
    const piece = Buffer.alloc(PIECE_BYTES);
    for (let position = 0; ; ) {
      const { bytesRead } = await readAt(file, piece, 0, piece.length, position);
      if (bytesRead === 0) return;
      position += bytesRead;
      yield piece.toString("latin1", 0, bytesRead);
    }
  });
}

/**
 * Lets all waiting callers share one reading of the list, because even a short list takes milliseconds. A caller that
 * comes during a reading gets the next one, because the current reading may already have passed the caller's entry.
 */
export function findTogether(readPieces: () => AsyncIterable<string>): FindEnds {
  const queue = new KeyedQueue();
  let next: { wanted: Set<string>; found: Promise<Found> } | null = null;
  return (...keys) => {
    const wanted = next?.wanted ?? new Set();
    next ??= {
      wanted,
      found: queue.run("", () => {
        next = null;
        return search(readPieces(), wanted);
      }),
    };
    for (const key of keys) wanted.add(key);
    return next.found;
  };
}

/**
 * Parses the list piece by piece. With thousands of connections, parsing all of it at once would block every terminal.
 */
async function search(pieces: AsyncIterable<string>, wanted: ReadonlySet<string>): Promise<Found> {
  const found = new Map<string, ListedEnd>();
  let rest = "";
  for await (const piece of pieces) {
    const lines = (rest + piece).split("\n");
    rest = lines.pop() ?? "";
    for (const line of lines) {
      const [, key = "", state, account, inode] = LINE.exec(line) ?? [];
      if (!wanted.has(key)) continue;
      found.set(key, {
        account: Number(account),
        hasOwner: inode !== "0",
        isEstablished: state === ESTABLISHED,
      });
    }
    if (found.size === wanted.size) break;
  }
  return found;
}

/**
 * Identifies the end at `own` of a connection with `other`. Needs both addresses, because several connections can have
 * one of them in common.
 */
export function endKey(list: ListName, own: Address, other: Address): string {
  return `${addressText(list, own)} ${addressText(list, other)}`;
}

/** Returns an address as the system lists it: each four bytes as one number, in the system's own byte order. */
function addressText(list: ListName, { host, port }: Address): string {
  const ipv4 = host.split(".").map(Number);
  const bytes = list === "tcp" ? ipv4 : [0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 255, 255, ...ipv4];
  const words = new Uint32Array(Uint8Array.from(bytes).buffer);
  return `${[...words].map((word) => hex(word, 8)).join("")}:${hex(port, 4)}`;
}

function hex(value: number, length: number): string {
  return value.toString(16).toUpperCase().padStart(length, "0");
}
