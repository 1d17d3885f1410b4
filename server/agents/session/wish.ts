import type { AccessLines } from "./compose-prompt.js";
import type { BaseFetch } from "./prepare-workspace.js";
import type { TeamKnowledge } from "./project-cloud.js";
import type { Revision } from "./revision.js";

/** What somebody wants of a card's agent. */
export interface Wish {
  /** A project's slug or id. */
  slug: string;
  cardId: string;
  /**
   * "start": it is to work on the card, and goes on with its conversation where there is one. "afresh": in a new one.
   * "resume": it is to be there again. "restart": the same, after the computer or the server was off.
   */
  kind: "start" | "afresh" | "resume" | "restart";
  /** Of a start in place of the card's prompt, and in a new conversation; else behind what the agent is still owed. */
  words?: string | undefined;
  /** They are the words of clients: a living agent then makes way for one that asks before it acts. */
  revision?: Revision | undefined;
  /** Nobody is there to be asked. */
  isUnattended?: boolean | undefined;
  /** For one of several cards that start together. */
  shared?: SharedStart;
}

/** What the cards that start together share. */
export interface SharedStart {
  knowledge: TeamKnowledge;
  access: AccessLines;
  fetchBase: BaseFetch;
}

/** Whether the agent is to work on the card, and not only to be there again. */
export const isStart = ({ kind }: Wish) => kind === "start" || kind === "afresh";
