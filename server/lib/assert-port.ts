import { RpcError } from "./rpc-error.js";

const HIGHEST_PORT = 65_535;

/** A server takes any other word for the name of a pipe: it starts then, and nobody reaches it. */
export function assertPort(value: unknown): number {
  if (typeof value === "number" && Number.isInteger(value) && value > 0 && value <= HIGHEST_PORT)
    return value;
  const sentence = `The port can't be ${JSON.stringify(value)}. Choose a number from 1 to ${HIGHEST_PORT}, for example:`;
  throw new RpcError("BAD_REQUEST", `${sentence} plenara config set port 7890`);
}
