import { errorMessage } from "../../server/lib/log.js";
import { bearer } from "../../server/store/tokens/bearer.js";
import type { MarrowbyCredentials } from "../../server/store/tokens/marrowby.js";

const REFUSED =
  "Marrowby refused this session's token, and this machine stores no newer one. Sign in with Quellan again, or " +
  "connect Marrowby in Settings → Connections → Integrations, then retry.";

interface TokenSource {
  url: string;
  /** The token that the agent was started with. */
  token: string;
  /** Returns the credentials that this machine stores now. Null if there are none. */
  stored(): Promise<MarrowbyCredentials | null>;
  /** Writes a line to the agent's log. */
  report(line: string): void;
  fetchFn?: typeof fetch;
}

/**
 * Returns a `fetch` that sends the session's token. If that is refused, it switches to the newer one that this machine
 * stores.
 */
export function createTokenFetch({ url, token, stored, report, fetchFn = fetch }: TokenSource): typeof fetch {
  let current = token;
  return async (input, init) => {
    const send = () => {
      const headers = new Headers(init?.headers);
      headers.set("authorization", bearer(current));
      return fetchFn(input, { ...init, headers });
    };
    const response = await send();
    if (response.status !== 401) return response;
    await response.body?.cancel();
    const newer = await newerToken();
    if (!newer) throw new Error(REFUSED);
    report("Marrowby refused the token; switched to the newer one this machine stores");
    current = newer;
    const second = await send();
    if (second.status !== 401) return second;
    await second.body?.cancel();
    throw new Error(REFUSED);
  };

  async function newerToken(): Promise<string | null> {
    try {
      const credentials = await stored();
      // A token for another address must not be sent to this one.
      if (!credentials || `${credentials.baseUrl}/mcp` !== url) return null;
      return credentials.apiToken === current ? null : credentials.apiToken;
    } catch (error) {
      report(`could not re-read the Marrowby token: ${errorMessage(error)}`);
      return null;
    }
  }
}
