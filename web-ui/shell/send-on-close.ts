import type { RpcInputs } from "../kit/rpc.js";

/** Browsers limit how much a page may still send after it has closed. All of its requests share this limit. */
const MAX_OUTLIVING_BYTES = 60_000;

let outlivingBytes = 0;

/**
 * Sends a request from a page that is closing ("pagehide"), without waiting for the response. A request above the
 * browser's limit is sent anyway and usually arrives, because the server is near. The body is a string, since a `Blob`
 * would only be read after the page is gone.
 */
export function sendOnClose<Router extends keyof RpcInputs, Name extends keyof RpcInputs[Router]>(
  router: Router,
  name: Name,
  input: RpcInputs[Router][Name],
  /** Sent instead if `input` is too long to outlive the page. */
  shorter = input,
): void {
  const isTooLong = (text: string) => outlivingBytes + bytesOf(text) >= MAX_OUTLIVING_BYTES;
  const whole = JSON.stringify(input);
  const body = isTooLong(whole) ? JSON.stringify(shorter) : whole;
  const bytes = bytesOf(body);
  const keepalive = !isTooLong(body);
  if (keepalive) outlivingBytes += bytes;
  const headers = { "content-type": "application/json" };
  fetch(`/trpc/${String(router)}.${String(name)}`, { method: "POST", headers, body, keepalive })
    .catch(() => {})
    .finally(() => {
      if (keepalive) outlivingBytes -= bytes;
    });
}

const bytesOf = (text: string) => new TextEncoder().encode(text).length;
