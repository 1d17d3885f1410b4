import type { RpcOutputs } from "../kit/rpc.js";
import type { ListedCard } from "./cards/types.js";

/** The sessions of a project, each under its card's id. */
export type SessionMap = RpcOutputs["session"]["list"];

/** See `useCardLists`. */
export type ProjectCards = readonly ListedCard[] | undefined;
