import type { GoogleServices } from "../../../agents/google-services.js";
import type { Pacer } from "./pacer.js";

/** How the sources are reached. */
export interface SourceServices {
  google: GoogleServices;
  /** A Google access token; asked for anew each time, since one lasts an hour. */
  token(): Promise<string>;
  pacer: Pacer;
  signal?: AbortSignal;
}
