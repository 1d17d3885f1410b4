import { useEffect, useState } from "react";
import { type RpcOutputs, server } from "../../kit/rpc.js";

/** A copy of a page in a public web archive. Null if the archive has none, "unknown" if it didn't answer. */
export type ArchivedCopy = RpcOutputs["seo"]["archived"] | "unknown";

/** The number of requests at the same time. The archive refuses clients that send many at once. */
const AT_ONCE = 4;

const known = new Map<string, Promise<ArchivedCopy>>();
const waiting: (() => void)[] = [];
let running = 0;

async function fetchCopy(url: string): Promise<ArchivedCopy> {
  if (running >= AT_ONCE) await new Promise<void>((resolve) => waiting.push(resolve));
  running += 1;
  try {
    return await server.seo.archived.query({ url, timestamp: "2018" });
  } catch {
    known.delete(url);
    return "unknown";
  } finally {
    running -= 1;
    waiting.shift()?.();
  }
}

function archivedCopy(url: string): Promise<ArchivedCopy> {
  const copy = known.get(url) ?? fetchCopy(url);
  known.set(url, copy);
  return copy;
}

/**
 * Returns the archived copy of a page. Undefined until the archive has answered. Without an address, sends no request.
 */
export function useArchivedCopy(url: string | null): ArchivedCopy | undefined {
  const [found, keep] = useState<{ url: string; copy: ArchivedCopy }>();
  useEffect(() => {
    let isGone = false;
    if (url) {
      void archivedCopy(url).then((copy) => {
        if (!isGone) keep({ url, copy });
      });
    }
    return () => {
      isGone = true;
    };
  }, [url]);
  return found?.url === url ? found?.copy : undefined;
}
