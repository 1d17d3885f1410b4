/*
 * Fetches a generated file as bytes, with a ten-minute abort signal and a size limit of 100 MiB by
 * default, and turns a response that is not ok into an error.
 */
import { fetchOutside } from "../../../lib/outside-fetch.js";

const MAX_ASSET_BYTES = 100 * 1024 * 1024;
const DOWNLOAD_LIMIT_MS = 600_000;

/** Downloads a file that the design studio has created. */
export async function fetchAssetBytes(
  address: string,
  maxBytes = MAX_ASSET_BYTES,
): Promise<Uint8Array<ArrayBuffer>> {
  const signal = AbortSignal.timeout(DOWNLOAD_LIMIT_MS);
  const { ok, status, body } = await fetchOutside(address, {}, { service: "Fennick", signal, maxBytes });
  if (!ok) throw new Error(`could not fetch the generated asset (${status})`);
  return new Uint8Array(body);
}
