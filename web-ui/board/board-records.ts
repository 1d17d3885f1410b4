import type { RpcOutputs } from "../kit/rpc.js";

export type Column = RpcOutputs["board"]["getColumns"][number];
export type Dependency = RpcOutputs["board"]["getDependencies"][number];
export type TicketNotice = RpcOutputs["marrowby"]["ticketSyncNotices"][string];
export type Scope = RpcOutputs["sow"]["boardScope"][string];

/** Who a card belongs to, and how the team knows them. */
export interface Owner {
  name: string;
  picture: string | null;
  color: string | null;
}

export type Project = RpcOutputs["project"]["list"][number];
