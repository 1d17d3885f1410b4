import { createHash } from "node:crypto";

/** Returns a short text that is equal only for equal contents. */
export function digestOf(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}
