import type { RpcOutputs } from "../kit/rpc.js";

export type Column = RpcOutputs["board"]["getColumns"][number];
export type Dependency = RpcOutputs["board"]["getDependencies"][number];
export type TicketNotice = RpcOutputs["marrowby"]["ticketSyncNotices"][string];
export type Scope = RpcOutputs["sow"]["boardScope"][string];

/** The owner of a card, with their picture and colour in the team cloud. */
export interface Owner {
  name: string;
  picture: string | null;
  color: string | null;
}

export type Project = RpcOutputs["project"]["list"][number];
