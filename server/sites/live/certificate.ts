import { isIP } from "node:net";
import { connect } from "node:tls";
import { assertNoPrivateAddress, lookUpPublic } from "../../lib/public-addresses.js";

export interface Certificate {
  /** When the certificate expires, in milliseconds since 1970. */
  validTo: number;
  /** Whether the certificate is trusted for this host. */
  authorized: boolean;
  /** A code for why the certificate isn't trusted; null if it is. */
  error: string | null;
}

/** Reads the certificate of a host, even if it is invalid. */
export function readCertificate(host: string, signal: AbortSignal, limitMs: number): Promise<Certificate> {
  return new Promise((resolve, reject) => {
    assertNoPrivateAddress(host);
    const servername = isIP(host) ? "" : host;
    const options = { host, port: 443, servername, lookup: lookUpPublic, rejectUnauthorized: false };
    const socket = connect(options, () => {
      const { valid_to } = socket.getPeerCertificate();
      const { authorized, authorizationError } = socket;
      const error = authorizationError ? codeOf(authorizationError) : null;
      const validTo = Date.parse(valid_to ?? "");
      if (Number.isNaN(validTo)) end(new Error("no certificate was presented"));
      else end(null, { validTo, authorized, error });
    });
    const timer = setTimeout(() => end(new Error(`timed out after ${limitMs / 1000} s`)), limitMs);
    const stop = () => end(new Error("stopped"));
    signal.addEventListener("abort", stop, { once: true });
    socket.on("error", (error) => end(error));

    function end(error: Error | null, certificate?: Certificate): void {
      clearTimeout(timer);
      signal.removeEventListener("abort", stop);
      socket.destroy();
      if (certificate) resolve(certificate);
      else reject(error);
    }
  });
}

/**
 * Returns the code for why a certificate isn't trusted. Node reports either the code itself, or an error that has one.
 */
function codeOf(reason: unknown): string {
  const code: unknown = reason instanceof Error && "code" in reason ? reason.code : reason;
  return typeof code === "string" ? code : String(reason);
}
