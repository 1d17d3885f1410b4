import type { RpcOutputs } from "../../../kit/rpc.js";

export type Project = RpcOutputs["project"]["list"][number];
/**
 * A group of projects. The server calls it a folder, but on the screen users would confuse that with the folders on
 * their disk.
 */
export type Group = RpcOutputs["project"]["listFolders"][number];
/** How many cards each project has in progress and in review, by project id. */
export type WorkCounts = RpcOutputs["project"]["stats"];
