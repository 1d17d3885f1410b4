import { RpcError } from "./rpc-error.js";

const HIGHEST_PORT = 65_535;

/** A server would take any other value for the name of a pipe. It would start, but nobody could reach it. */
export function assertPort(value: unknown): number {
  if (typeof value === "number" && Number.isInteger(value) && value > 0 && value <= HIGHEST_PORT)
    return value;
  const sentence = `The port can't be ${JSON.stringify(value)}. Choose a number from 1 to ${HIGHEST_PORT}, for example:`;
  throw new RpcError("BAD_REQUEST", `${sentence} plenara config set port 7890`);
}
