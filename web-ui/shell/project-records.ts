import type { RpcOutputs } from "../kit/rpc.js";

/** The sessions of a project, each under its card's id. */
export type SessionMap = RpcOutputs["session"]["list"];

/** The cards outside "done", then the newest of those that are done. Nothing until either has been read. */
export type ProjectCards = RpcOutputs["board"]["getCards"] | undefined;
