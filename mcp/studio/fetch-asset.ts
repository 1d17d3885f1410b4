/*
 * Downloads a generated asset in a loop that makes one request per address and follows redirects
 * by hand, so that every new address passes the same check as the first. Pieces go to the caller
 * as they arrive and are only counted here, which means that a failure can come after some were
 * already handed over.
 */
import { AnswerTooLongError, fetchOutside } from "../../server/lib/outside-fetch.js";

export const MAX_ASSET_BYTES = 200 * 1024 * 1024;
const MAX_REDIRECTS = 3;
const LOOPBACK = ["127.0.0.1", "localhost", "[::1]"];

/** Downloads what the studio created, passes it to `take` piece by piece, and returns its length. */
export async function fetchAsset(
  address: string,
  take: (piece: Uint8Array) => Promise<unknown>,
  maxBytes = MAX_ASSET_BYTES,
): Promise<number> {
  let url = assetUrl(address);
  for (let redirects = 0; ; redirects++) {
    const { ok, status, headers, length } = await fetchOnce(url, take, maxBytes);
    const next = status >= 300 && status < 400 ? headers.get("location") : null;
    if (next === null) {
      // An empty body counts as a failure even with status 200. A redirect without a location
      // header also ends here, since its status isn't ok.
      if (ok && length > 0) return length;
      throw new Error(`Could not fetch the generated asset (${status}).`);
    }
    // Redirects 0, 1 and 2 are followed, and so is a third; the fourth redirect answer arrives
    // with the counter at 3 and throws.
    if (redirects === MAX_REDIRECTS) throw new Error("Fennick's asset address redirected too many times.");
    url = assetUrl(URL.canParse(next, url.href) ? new URL(next, url).href : next);
  }
}

/** Checks each address before it is fetched, including those of redirects. */
function assetUrl(address: string): URL {
  if (!URL.canParse(address)) {
    throw new Error(`Fennick returned an asset address that is not a URL: ${address}.`);
  }
  const url = new URL(address);
  const isSafe =
    url.protocol === "https:" || (url.protocol === "http:" && LOOPBACK.includes(url.hostname.toLowerCase()));
  if (!isSafe) throw new Error(`Fennick returned an asset address that is not https: ${address}.`);
  return url;
}

async function fetchOnce(url: URL, take: (piece: Uint8Array) => Promise<unknown>, maxBytes: number) {
  let length = 0;
  const service = "Fennick's asset address";
  try {
    const answer = await fetchOutside(
      url.href,
      { redirect: "manual" },
      {
        service,
        maxBytes,
        async fetch(input, init) {
          const response = await fetch(input, init);
          const { ok, status, headers } = response;
          // A missing header gives Number(null), which is 0, and an unreadable one gives NaN.
          // Neither exceeds the limit, so such answers depend on the `maxBytes` passed to
          // fetchOutside.
          const isTooLong = Number(headers.get("content-length")) > maxBytes;
          if (ok && !isTooLong) return response;
          // Don't read the body of a redirect or an error, or one that is too large according to its header.
          await response.body?.cancel();
          if (ok) throw new AnswerTooLongError(service);
          return new Response(null, { status, headers });
        },
        async take(piece) {
          length += piece.length;
          await take(piece);
        },
      },
    );
    return { ...answer, length };
  } catch (error) {
    if (!(error instanceof AnswerTooLongError)) throw error;
    throw new Error(`The generated asset is larger than ${maxBytes} bytes.`);
  }
}
