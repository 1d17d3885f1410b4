import { RpcError } from "../../lib/rpc-error.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../store/cloud/feature-gates.js";

/** Makes the repository in which this machine's designs are made, where it is missing, and gives its folder. */
export async function prepareDesignDnaRepo(): Promise<string> {
  throw new RpcError("PRECONDITION_FAILED", ORG_NOT_SET_UP_MESSAGE);
}
