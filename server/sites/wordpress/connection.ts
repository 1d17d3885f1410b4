import type { WordpressConnection, WordpressSiteEntry } from "../../../common/records/wordpress-site.js";
import { siteHost } from "../../../common/site-host.js";
import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { errorMessage } from "../../lib/log.js";

export type Probe = { ok: true } | { ok: false; reason: string };

interface ConnectionFacts {
  registryEntry: Pick<WordpressSiteEntry, "id" | "name"> | null;
  eligible: boolean;
  inSync: boolean;
  probe: Probe | null;
}

const SETTINGS = "Settings → Connections → WordPress";

/** Returns whether agents can work on a site. If they can't, names the first problem to solve. */
export function wordpressConnectionState({
  registryEntry,
  eligible,
  inSync,
  probe,
}: ConnectionFacts): WordpressConnection {
  if (!registryEntry) {
    const remedy = `Add this site in ${SETTINGS}, with its WordPress credentials.`;
    return { state: "not-registered", remedy };
  }
  if (!eligible) {
    const remedy = `Check the site URL, and add a WordPress username and application password, in ${SETTINGS}.`;
    return { state: "no-credentials", remedy };
  }
  if (!inSync) return { state: "not-synced", remedy: `Sync this site to riroraz from ${SETTINGS}.` };
  if (probe?.ok) return { state: "connected" };
  const remedy = "Check the site is up and the application password is still valid.";
  return { state: "unreachable", remedy, reason: probe?.reason ?? "not checked" };
}

const LIMIT_MS = 5_000;
const MAX_REDIRECTS = 5;

/**
 * Checks if a site accepts its login. Follows redirects by hand, because `fetch` would drop the password on the way and
 * the site also answers requests without one.
 */
export async function probeWordpressSite(
  site: Pick<WordpressSiteEntry, "siteUrl" | "wpUsername" | "wpAppPassword">,
  { fetch: ask = fetch, timeoutMs = LIMIT_MS }: { fetch?: typeof fetch; timeoutMs?: number } = {},
): Promise<Probe> {
  const login = `${site.wpUsername ?? ""}:${site.wpAppPassword ?? ""}`;
  const authorization = `Basic ${Buffer.from(login).toString("base64")}`;
  const signal = AbortSignal.timeout(timeoutMs);
  const failed = (reason: string): Probe => ({ ok: false, reason });
  try {
    let url = new URL(`${withoutTrailingSlashes(site.siteUrl)}/wp-json/`);
    // Most sites redirect to https. Send the password over plain http only if the site doesn't.
    let isLoggedIn = url.protocol === "https:";
    for (let left = MAX_REDIRECTS; left >= 0; left -= 1) {
      const headers: Record<string, string> = isLoggedIn ? { authorization } : {};
      const response = await ask(url, { redirect: "manual", headers, signal });
      await response.body?.cancel();
      const location = response.headers.get("location");
      if (response.status >= 300 && response.status < 400 && location) {
        const next = new URL(location, url);
        if (next.protocol !== "https:" || siteHost(next.href) !== siteHost(url.href))
          return failed(`redirects to ${next.host}`);
        url = next;
        isLoggedIn = true;
      } else if (!response.ok) return failed(`HTTP ${response.status}`);
      // This may be the sign-in page of a network, which must not get the login either.
      else if (response.headers.get("content-type")?.includes("text/html"))
        return failed("answered with a web page");
      else if (isLoggedIn) return { ok: true };
      else isLoggedIn = true;
    }
    return failed("redirects without end");
  } catch (error) {
    return failed(errorMessage(error));
  }
}
