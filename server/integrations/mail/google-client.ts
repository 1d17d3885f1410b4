import { orgGoogleClientId } from "../../store/cloud/org-settings.js";
import { GoogleAuthError } from "./google-auth-error.js";

/** The id and secret by which Google knows this program. */
export interface GoogleOAuthClient {
  id: string;
  secret: string;
}

let entered = { id: "", secret: "" };

/** Sets the client that the user entered on this machine. */
export function setGoogleOAuthClient(id: string | undefined, secret: string | undefined): void {
  entered = { id: id ?? "", secret: secret ?? "" };
}

/**
 * Returns the client to use. The organization may have registered its own id, but the secret always comes from this
 * machine.
 */
function clientInForce(): GoogleOAuthClient {
  const { GOOGLE_OAUTH_CLIENT_ID = "", GOOGLE_OAUTH_CLIENT_SECRET = "" } = process.env;
  const organizationId = orgGoogleClientId(undefined);
  if (organizationId) return { id: organizationId, secret: entered.secret || GOOGLE_OAUTH_CLIENT_SECRET };
  // If the user has entered only one of the two, the environment variables come first.
  if (entered.id && entered.secret) return entered;
  return {
    id: GOOGLE_OAUTH_CLIENT_ID || entered.id,
    secret: GOOGLE_OAUTH_CLIENT_SECRET,
  };
}

export function isGoogleOAuthConfigured(): boolean {
  const { id, secret } = clientInForce();
  return id !== "" && secret !== "";
}

export function googleOAuthClient(): GoogleOAuthClient {
  const { id, secret } = clientInForce();
  if (!id) {
    throw new GoogleAuthError(
      "exchange-failed",
      "Google OAuth client is not configured. Set it in Settings → Connections → Integrations, under Gmail, or set " +
        "GOOGLE_OAUTH_CLIENT_ID / GOOGLE_OAUTH_CLIENT_SECRET.",
    );
  }
  if (!secret) {
    throw new GoogleAuthError(
      "exchange-failed",
      "The Google OAuth client secret is missing. The client id is set, but the secret for that application " +
        "is not: enter it in Settings → Connections → Integrations, under Gmail, or set GOOGLE_OAUTH_CLIENT_SECRET.",
    );
  }
  return { id, secret };
}
