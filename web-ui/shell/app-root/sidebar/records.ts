import type { RpcOutputs } from "../../../kit/rpc.js";

export type Project = RpcOutputs["project"]["list"][number];
/** What the server calls a folder; people could take that for one on their disk. */
export type Group = RpcOutputs["project"]["listFolders"][number];
/** By a project's id. */
export type WorkCounts = RpcOutputs["project"]["stats"];
