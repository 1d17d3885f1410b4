import { createHash } from "node:crypto";

/** Equal for equal contents only, and short enough to be kept beside them. */
export function digestOf(data: string | Uint8Array): string {
  return createHash("sha256").update(data).digest("hex");
}
