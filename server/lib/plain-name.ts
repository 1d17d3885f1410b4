import { isPlainName } from "../../common/plain-name.js";
import { RpcError } from "./rpc-error.js";

/** Every slug and id passes here before it forms a path. */
export function assertPlainName(word: string, what = "name"): string {
  if (!isPlainName(word)) throw new RpcError("BAD_REQUEST", `Invalid ${what}: ${JSON.stringify(word)}`);
  return word;
}

/** One part of a web address. A name such as ".." would lead to another address, however it is encoded. */
export function addressPart(name: string, what = "id"): string {
  return encodeURIComponent(assertPlainName(name, what));
}
