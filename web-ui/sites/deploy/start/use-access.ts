/*
 * Supplies the access checks for a deploy and limits how often typing a hostname triggers them.
 * The caller passes its hostname through the debounce first and gives the settled value to the
 * access read. A repeated check writes its answer into the same cache entry, so the read delivers
 * it.
 */
import { useEffect, useState } from "react";
import type { DeployEnvironment } from "../../../../common/deploy/records.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { longCall, rpc, server } from "../../../kit/rpc.js";
import { pageCache } from "../../../shell/page-cache.js";
import { deployErrorText } from "../rules/run-texts.js";
import { untilAnswered } from "../until-answered.js";

const HOSTNAME_DEBOUNCE_MS = 400;

/** Returns the host name once the user pauses typing, because each new host name is looked up. */
export function useSettledHostname(hostname: string): string {
  const [settled, settle] = useState(hostname);
  useEffect(() => {
    // Each keystroke restarts the wait. With keystrokes at 0, 200 and 300 ms, the value settles at
    // 700 ms.
    const timer = setTimeout(() => settle(hostname), HOSTNAME_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [hostname]);
  return settled;
}

/** Returns the access checks for a run, and a function that repeats them. */
export function useAccess(siteId: string, environment: DeployEnvironment, domain: string) {
  const input = { siteId, environment, ...(domain && { domain }) };
  const read = rpc.deploy.access.useQuery(input, { ...untilAnswered, retry: false });
  const readFailure = useReadFailure(read);
  const [isChecking, setChecking] = useState(false);
  const [failure, setFailure] = useState<string | null>(null);
  const checkAgain = async () => {
    setChecking(true);
    setFailure(null);
    try {
      // The fresh flag is only in this request. The cache is addressed with the plain input, which
      // the query above uses.
      const checks = await server.deploy.access.query({ ...input, fresh: true }, longCall);
      // Stops a read still in flight, whose older answer could otherwise overwrite the new one.
      await pageCache.deploy.access.cancel(input);
      pageCache.deploy.access.setData(input, checks);
    } catch (error) {
      setFailure(deployErrorText(error));
    }
    setChecking(false);
  };
  return { checks: read.data, failure: failure ?? readFailure, isChecking, checkAgain };
}
