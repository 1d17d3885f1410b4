import type { RpcOutputs } from "../kit/rpc.js";
import type { ListedCard } from "./cards/types.js";

/** The sessions of a project, by card id. */
export type SessionMap = RpcOutputs["session"]["list"];

/** The cards that `useCardLists` returns. */
export type ProjectCards = readonly ListedCard[] | undefined;
