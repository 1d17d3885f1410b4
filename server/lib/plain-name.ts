import { isPlainName } from "../../common/plain-name.js";
import { RpcError } from "./rpc-error.js";

/** Throws if a name can't safely be part of a path. Call this for every slug and id before using it in one. */
export function assertPlainName(word: string, what = "name"): string {
  if (!isPlainName(word)) throw new RpcError("BAD_REQUEST", `Invalid ${what}: ${JSON.stringify(word)}`);
  return word;
}

/**
 * Encodes one part of a web address. A name such as ".." is rejected, because it would lead to another address even if
 * it is encoded.
 */
export function addressPart(name: string, what = "id"): string {
  return encodeURIComponent(assertPlainName(name, what));
}
