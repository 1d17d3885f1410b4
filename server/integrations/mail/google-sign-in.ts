import { orgConnectionsSnapshot } from "../../store/cloud/org-connections.js";
import { GoogleAuthError } from "./google-auth-error.js";

/** What Google knows this program by. */
export interface GoogleOAuthClient {
  id: string;
  secret: string;
}

let configured: GoogleOAuthClient | null = null;

/** Chooses the client that Google knows this program by; without both values that of the environment. */
export function setGoogleOAuthClient(id: string | undefined, secret: string | undefined): void {
  configured = id && secret ? { id, secret } : null;
}

/** The organization may have registered a client of its own; the secret is always this machine's. */
export function googleOAuthClient(): GoogleOAuthClient {
  const { id: machineId, secret } = configured ?? {
    id: process.env.GOOGLE_OAUTH_CLIENT_ID ?? "",
    secret: process.env.GOOGLE_OAUTH_CLIENT_SECRET ?? "",
  };
  const { google } = orgConnectionsSnapshot().connections;
  const organizationId = google?.configured ? google.config.clientId : undefined;
  const id = typeof organizationId === "string" && organizationId ? organizationId : machineId;
  if (!id) {
    throw new GoogleAuthError(
      "exchange-failed",
      "Google OAuth client is not configured. Set it in Settings under the Gmail integration, or set " +
        "GOOGLE_OAUTH_CLIENT_ID / GOOGLE_OAUTH_CLIENT_SECRET.",
    );
  }
  if (!secret) {
    throw new GoogleAuthError(
      "exchange-failed",
      "The Google OAuth client secret is missing. The client id is set, but the secret for that application " +
        "is not: enter it in Settings under the Gmail integration, or set GOOGLE_OAUTH_CLIENT_SECRET.",
    );
  }
  return { id, secret };
}

/** Ends a sign-in with what the browser brings back from Google. */
export async function handleGoogleOAuthCallback(
  _params: URLSearchParams,
  _port: number,
): Promise<{ ok: true } | { ok: false; error: string }> {
  return { ok: false, error: "Unknown or expired state. Click Connect Gmail again." };
}
