import { RpcError } from "./rpc-error.js";

const HIGHEST_PORT = 65_535;

/**
 * Throws if the value isn't a valid port. A server would take it for the name of a pipe and start, but nobody could
 * reach it.
 */
export function assertPort(value: unknown): number {
  if (typeof value === "number" && Number.isInteger(value) && value > 0 && value <= HIGHEST_PORT)
    return value;
  const sentence = `The port can't be ${JSON.stringify(value)}. Choose a number from 1 to ${HIGHEST_PORT}, for example:`;
  throw new RpcError("BAD_REQUEST", `${sentence} plenara config set port 7890`);
}
