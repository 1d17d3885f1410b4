import { errorMessage } from "../../lib/log.js";
import { RpcError } from "../../lib/rpc-error.js";
import { GoogleAuthError } from "../mail/google-auth-error.js";

/** Explains to the user why Gmail gives no access. Null for any other failure. */
export function gmailAuthMessage(error: unknown): string | null {
  if (!(error instanceof GoogleAuthError)) return null;
  if (error.code === "not-connected") return "Gmail is not connected.";
  return error.code === "reauth-required" ? "Gmail access has lapsed. Reconnect Gmail." : null;
}

export function toGmailRpcError(error: unknown): RpcError {
  const sentence = gmailAuthMessage(error);
  if (sentence) return new RpcError("UNAUTHORIZED", sentence);
  return new RpcError("INTERNAL_SERVER_ERROR", errorMessage(error));
}

/** Waits for Gmail's answer. Throws its error in a form that the page can show. */
export function gmailAnswer<Answer>(asked: Promise<Answer>): Promise<Answer> {
  return asked.catch((error: unknown) => {
    throw toGmailRpcError(error);
  });
}
