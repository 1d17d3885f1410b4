import { createHash, randomBytes } from "node:crypto";
import { createServer } from "node:http";
import { type Callers, identifyCallers, STRANGER_SENTENCE } from "../../lib/callers/callers.js";
import { signInResultPage } from "./result-page.js";

export interface Pkce {
  verifier: string;
  challenge: string;
  method: "S256";
}

/**
 * Creates a secret that proves to the identity service that the program that redeems the code is the one that started
 * the sign-in.
 */
export function createPkce(): Pkce {
  const verifier = randomBytes(32).toString("base64url");
  return { verifier, challenge: createHash("sha256").update(verifier).digest("base64url"), method: "S256" };
}

export function createState(): string {
  return randomBytes(16).toString("base64url");
}

export type CallbackResult = { code: string; error?: undefined } | { code?: undefined; error: string };

const CALLBACK_PATH = "/quellan/callback";
const WAIT_MS = 300_000;

/** Refuses a callback without the expected state, because any website can send the browser here. */
export function parseSignInCallback(requestUrl: string, expectedState: string): CallbackResult {
  const query = queryOf(requestUrl);
  if (!query) return { error: "That callback URL could not be read." };
  if (query.get("state") !== expectedState)
    return { error: "The sign-in response did not match the request that started it." };
  const error = query.get("error");
  if (error) return { error: query.get("error_description") || error };
  const code = query.get("code");
  return code ? { code } : { error: "The sign-in response carried no code." };
}

function queryOf(requestUrl: string): URLSearchParams | null {
  const base = "http://127.0.0.1";
  return URL.canParse(requestUrl, base) ? new URL(requestUrl, base).searchParams : null;
}

export interface LoopbackServer {
  port: number;
  redirectUri: string;
  /** Resolves once, with the code from the browser or the reason why there is none. */
  result: Promise<CallbackResult>;
  close(): void;
}

/** Starts a server on this machine that waits for the browser to come back from the identity service. */
export async function startLoopbackServer({
  state,
  port = 0,
  timeoutMs = WAIT_MS,
  callers = identifyCallers(),
}: {
  state: string;
  port?: number;
  timeoutMs?: number;
  callers?: Callers;
}): Promise<LoopbackServer> {
  let settle: (result: CallbackResult) => void = () => undefined;
  const result = new Promise<CallbackResult>((resolve) => {
    settle = resolve;
  });
  const server = createServer(async (request, response) => {
    // Refuse other accounts of this machine. They can read the state, because it is in the URL that the browser was
    // started with.
    if (!(await callers.mayCall(request))) {
      response.writeHead(403, { "content-type": "text/plain; charset=utf-8" }).end(STRANGER_SENTENCE);
      return;
    }
    const path = request.url ?? "/";
    if (!path.startsWith(CALLBACK_PATH)) {
      response.writeHead(404, { "content-type": "text/plain; charset=utf-8" }).end("Not found");
      return;
    }
    const found = parseSignInCallback(path, state);
    const isExpected = queryOf(path)?.get("state") === state;
    const status = found.code ? 200 : 400;
    response.writeHead(status, { "content-type": "text/html; charset=utf-8", connection: "close" });
    response.end(signInResultPage(found), () => {
      // Ignore a callback without the expected state. Any website can guess the port, and must not end a sign-in that
      // is in progress.
      if (!isExpected) return;
      finish(found);
      close();
    });
  });
  callers.watch(server);
  const timer = setTimeout(() => {
    finish({ error: "The sign-in timed out. Start it again from Plenara." });
    close();
  }, timeoutMs);
  timer.unref();

  function finish(found: CallbackResult): void {
    clearTimeout(timer);
    settle(found);
  }

  /** Also closes idle connections. Browsers keep a second one open, which would prevent the command from ending. */
  function close(): void {
    server.close();
    server.closeAllConnections();
  }

  try {
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject);
      server.listen(port, "127.0.0.1", resolve);
    });
  } catch (error) {
    clearTimeout(timer);
    throw error;
  }
  const address = server.address();
  if (address === null || typeof address === "string") {
    close();
    throw new Error("The loopback server did not report an address it could be reached on.");
  }
  return {
    port: address.port,
    redirectUri: `http://127.0.0.1:${address.port}${CALLBACK_PATH}`,
    result,
    close() {
      finish({ error: "The sign-in was cancelled before it finished." });
      close();
    },
  };
}
