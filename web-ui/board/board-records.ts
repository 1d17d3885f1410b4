import type { RpcOutputs } from "../kit/rpc.js";
import type { SessionMap } from "../shell/project-records.js";

export type Column = RpcOutputs["board"]["getColumns"][number];
export type Dependency = RpcOutputs["board"]["getDependencies"][number];
export type Session = SessionMap[string];
/** Work of a card that came into the base branch by another way. */
export type Landed = RpcOutputs["session"]["landedUpstream"][string];
export type TicketNotice = RpcOutputs["marrowby"]["ticketSyncNotices"][string];
export type Scope = RpcOutputs["sow"]["boardScope"][string];

/** A session of the Focus screen that works on a card. */
export interface FocusLink {
  id: string;
  running: boolean;
}

/** Who a card belongs to, and how the team knows them. */
export interface Owner {
  name: string;
  picture: string | null;
  color: string | null;
}

export type Project = RpcOutputs["project"]["list"][number];
