import type { RpcInputs, RpcOutputs } from "../../kit/rpc.js";

/** A card as lists have it: without the texts that only its own screen needs. */
export type ListedCard = RpcOutputs["board"]["getCards"][number];

/** What is known of a card's agent. */
export type CardSession = RpcOutputs["session"]["list"][string];
/** Work of a card that came into the base branch by another way. */
export type Landed = RpcOutputs["session"]["landedUpstream"][string];

/** A session of the Focus screen that works on a card. */
export interface FocusLink {
  id: string;
  running: boolean;
}

/** What makes a card: New Task and the dialogs for outside sources build it. */
export type CardCreateInput = RpcInputs["board"]["createCard"];

/** What New Task opens with, when something else proposes the card. */
export interface NewTaskInitialValues {
  title?: string;
  prompt?: string;
  isolation?: CardCreateInput["isolation"];
  /** A text where it comes from an address or an import. */
  teamworkTicketId?: string | number;
  teamworkTicketTitle?: string;
}

/** What completing a card takes and answers. */
export type ApproveInput = RpcInputs["session"]["approve"];
export type PushResult = RpcOutputs["session"]["retryPush"];
/** Only finishing also tells what it published. */
export type ApproveResult = RpcOutputs["session"]["approve"] &
  Partial<Pick<RpcOutputs["session"]["finish"], "published">>;
