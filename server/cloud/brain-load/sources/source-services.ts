import type { GoogleServices } from "../../../agents/google-services.js";
import type { Pacer } from "./pacer.js";

/** The services that read mails and documents. */
export interface SourceServices {
  google: GoogleServices;
  /** Returns a Google access token. Call this before each request, because a token only lasts an hour. */
  token(): Promise<string>;
  pacer: Pacer;
  signal?: AbortSignal;
}
