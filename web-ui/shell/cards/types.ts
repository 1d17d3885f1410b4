import type { RpcInputs, RpcOutputs } from "../../kit/rpc.js";

/** A card in a list, without the texts that only its own screen needs. */
export type ListedCard = RpcOutputs["board"]["getCards"][number];

/** The state of a card's agent. */
export type CardSession = RpcOutputs["session"]["list"][string];
/** How a card's work reached the base branch other than by completing the card. */
export type Landed = RpcOutputs["session"]["landedUpstream"][string];

/** A session of the Focus screen that works on a card. */
export interface FocusLink {
  id: string;
  running: boolean;
}

/** The input for a new card, which New Task and the import dialogs create. */
export type CardCreateInput = RpcInputs["board"]["createCard"];

/** The initial values of New Task, if another screen proposes the card. */
export interface NewTaskInitialValues {
  title?: string;
  prompt?: string;
  isolation?: CardCreateInput["isolation"];
  /** A string if it comes from an address or an import. */
  teamworkTicketId?: string | number;
  teamworkTicketTitle?: string;
}

/** The input and the results of completing a card. */
export type ApproveInput = RpcInputs["session"]["approve"];
export type PushResult = RpcOutputs["session"]["retryPush"];
/** Only `session.finish` also returns what it published. */
export type ApproveResult = RpcOutputs["session"]["approve"] &
  Partial<Pick<RpcOutputs["session"]["finish"], "published">>;
