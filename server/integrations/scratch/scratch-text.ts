/*
 * Refuses a blank or overlong text; `what` opens the message, and exactly `maxChars` characters
 * still pass.
 */
import { RpcError } from "../../lib/rpc-error.js";

export function assertScratchText(what: string, text: string, maxChars: number): void {
  if (!text.trim()) throw new RpcError("BAD_REQUEST", `${what} is empty`);
  if (text.length > maxChars) {
    throw new RpcError("BAD_REQUEST", `${what} is longer than ${maxChars} characters`);
  }
}
