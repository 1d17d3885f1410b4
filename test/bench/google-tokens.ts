import { createHash, randomUUID } from "node:crypto";
import type { CloudReply, CloudRequest } from "./cloud-http.js";

/** The refresh token of an account that a test has put into a data directory. */
export const LAID_TOKEN = "refresh";

/** Google's sign-in page, which agrees without asking the user, and the tokens that it issues. */
export class GoogleTokens {
  /** What the next sign-in grants. Defaults to everything that is requested. */
  scopes: string | undefined;
  private readonly valid = new Set([LAID_TOKEN]);
  private readonly codes = new Map<string, { challenge: string; scope: string }>();

  /** Ends all sign-ins, as when the user changes their password or their organization revokes them. */
  revokeAll(): void {
    this.valid.clear();
  }

  answer(request: CloudRequest): CloudReply | undefined {
    if (request.path === "/o/oauth2/v2/auth") return this.signIn(request.query);
    const form = new URLSearchParams(String(request.body));
    if (request.path === "/revoke") {
      this.valid.delete(form.get("token") ?? "");
      return { json: {} };
    }
    if (request.path !== "/token") return undefined;
    return form.get("grant_type") === "authorization_code" ? this.exchange(form) : this.renew(form);
  }

  private signIn(query: Record<string, string>): CloudReply {
    const code = randomUUID();
    this.codes.set(code, { challenge: query.code_challenge ?? "", scope: this.scopes ?? query.scope ?? "" });
    const back = new URLSearchParams({ code, state: query.state ?? "" });
    return { status: 302, headers: { location: `${query.redirect_uri}?${back}` } };
  }

  private exchange(form: URLSearchParams): CloudReply {
    const code = form.get("code") ?? "";
    const granted = this.codes.get(code);
    this.codes.delete(code);
    const verifier = form.get("code_verifier") ?? "";
    const challenge = createHash("sha256").update(verifier).digest("base64url");
    if (granted?.challenge !== challenge) return refused("Wrong code or verifier");
    const token = `refresh-${code}`;
    this.valid.add(token);
    const { scope } = granted;
    return { json: { access_token: "google-token", expires_in: 3_600, refresh_token: token, scope } };
  }

  private renew(form: URLSearchParams): CloudReply {
    if (!this.valid.has(form.get("refresh_token") ?? "")) return refused("Token has been revoked");
    return { json: { access_token: "google-token", expires_in: 3_600 } };
  }
}

function refused(description: string): CloudReply {
  return { status: 400, json: { error: "invalid_grant", error_description: description } };
}
