import { isPlainName } from "../../common/plain-name.js";
import { RpcError } from "./rpc-error.js";

/** Every slug and id must be checked here before it becomes part of a path. */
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
