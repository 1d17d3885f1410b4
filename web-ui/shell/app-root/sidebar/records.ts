import type { RpcOutputs } from "../../../kit/rpc.js";

export type Project = RpcOutputs["project"]["list"][number];
/**
 * The server calls them folders. On the screen they are groups, because users would confuse them with folders on their
 * disk.
 */
export type Group = RpcOutputs["project"]["listFolders"][number];
/** By project id. */
export type WorkCounts = RpcOutputs["project"]["stats"];
