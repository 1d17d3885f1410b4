/** Thrown if Google gives no access, or if no account is connected. */
export class GoogleAuthError extends Error {
  override name = "GoogleAuthError";
  readonly code: "exchange-failed" | "reauth-required" | "transient" | "not-connected";

  constructor(code: GoogleAuthError["code"], message: string) {
    super(message);
    this.code = code;
  }
}
