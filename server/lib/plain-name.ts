import { isPlainName } from "../../common/plain-name.js";
import { RpcError } from "./rpc-error.js";

/** Every slug and id passes here before it forms a path. */
export function assertPlainName(word: string, what = "name"): string {
  if (!isPlainName(word)) throw new RpcError("BAD_REQUEST", `Invalid ${what}: ${JSON.stringify(word)}`);
  return word;
}
