import type { RpcInputs } from "../kit/rpc.js";

/** Browsers let only so much outlive its page, all requests together. */
const MAX_OUTLIVING_BYTES = 60_000;

let outlivingBytes = 0;

/**
 * A call from a page that closes ("pagehide"): nobody will be there for its answer. What is longer than a browser lets
 * outlive its page is sent all the same, and mostly arrives, since the server is near. So the body is a string: a
 * `Blob` would be read only when the page is gone.
 */
export function sendLastWords<Router extends keyof RpcInputs, Name extends keyof RpcInputs[Router]>(
  router: Router,
  name: Name,
  input: RpcInputs[Router][Name],
  /** Goes in its place where it is too long to outlive the page. */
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
