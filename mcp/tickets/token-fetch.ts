import { errorMessage } from "../../server/lib/log.js";
import { bearer } from "../../server/store/tokens/bearer.js";
import type { MarrowbyCredentials } from "../../server/store/tokens/marrowby.js";

const REFUSED =
  "Marrowby refused this session's token, and this machine stores no newer one. Sign in with Quellan again, or " +
  "connect Marrowby in Settings → Connections → Integrations, then retry.";

interface TokenSource {
  url: string;
  /** As old as the agent. */
  token: string;
  /** What this machine stores now. */
  stored(): Promise<MarrowbyCredentials | null>;
  /** A line for the agent's log. */
  tell(line: string): void;
  fetchFn?: typeof fetch;
}

/** Requests with the session's token, and with the newer one of this machine as soon as that is refused. */
export function createTokenFetch({ url, token, stored, tell, fetchFn = fetch }: TokenSource): typeof fetch {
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
    tell("Marrowby refused the token; switched to the newer one this machine stores");
    current = newer;
    const second = await send();
    if (second.status !== 401) return second;
    await second.body?.cancel();
    throw new Error(REFUSED);
  };

  async function newerToken(): Promise<string | null> {
    try {
      const credentials = await stored();
      // A token for another address is none of this one's business.
      if (!credentials || `${credentials.baseUrl}/mcp` !== url) return null;
      return credentials.apiToken === current ? null : credentials.apiToken;
    } catch (error) {
      tell(`could not re-read the Marrowby token: ${errorMessage(error)}`);
      return null;
    }
  }
}
