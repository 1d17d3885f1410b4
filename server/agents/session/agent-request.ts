import type { ProjectSlug } from "../../../common/records/project.js";
import type { AccessLines } from "./compose-prompt.js";
import type { BaseFetch } from "./prepare-workspace.js";
import type { TeamKnowledge } from "./project-cloud.js";
import type { Revision } from "./revision.js";

/** What a caller wants a card's agent to do. */
export interface AgentRequest {
  slug: ProjectSlug;
  cardId: string;
  /**
   * "start": the agent works on the card, and continues its conversation if there is one.
   * "afresh": the agent works on the card in a new conversation.
   * "resume": the agent comes back, and continues if it hadn't finished.
   * "restart": like "resume", after the computer or the server was off.
   */
  kind: "start" | "afresh" | "resume" | "restart";
  /**
   * A text for the agent. On a start, it replaces the card's prompt in a new conversation. On a resume, or if the agent
   * is already running, it follows the texts that the agent hasn't received yet.
   */
  words?: string | undefined;
  /** Set if `words` come from clients. A running agent is then replaced by one that asks before it acts. */
  revision?: Revision | undefined;
  /** Whether nobody is there to answer the agent's questions. */
  isUnattended?: boolean | undefined;
  /** Only set if several cards start together. */
  shared?: SharedStart;
}

/** What cards that start together share. */
export interface SharedStart {
  knowledge: TeamKnowledge;
  access: AccessLines;
  fetchBase: BaseFetch;
}

/** Checks whether the agent should work on the card, and not only come back. */
export const isStart = ({ kind }: AgentRequest) => kind === "start" || kind === "afresh";
