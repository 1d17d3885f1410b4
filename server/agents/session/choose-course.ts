/** What is known of a card's earlier agent when another one is wanted. */
export interface KnownWork {
  /** "unspoken": it was cut off before it was told anything, so nothing is missing in a new one. */
  conversation: "here" | "gone" | "unspoken";
  /** It speaks of another folder than the one in which the card is to be worked on now. */
  hasMoved: boolean;
  isCompleted: boolean;
  /** The card's prompt isn't the one that the agent was started with. */
  isPromptChanged: boolean;
  /** The agent was never given that one. */
  isPromptOwed: boolean;
  /** There are texts that it was not given yet. */
  isOwed: boolean;
  isTurnOpen: boolean;
}

export interface Course {
  /** A new conversation, which knows nothing of the earlier one. */
  isNew: boolean;
  /** "prompt": the card's, put together as for a first start. */
  says: "prompt" | "owed" | "continue" | "nothing";
}

/**
 * How an agent goes on with a card, whoever brings it back. Null when this machine has nothing to go on with: then a person
 * is asked whether to start afresh.
 */
export function chooseCourse(known: KnownWork, wish: "start" | "resume" | "restart"): Course | null {
  const isStart = wish === "start";
  const anew: Course = { isNew: true, says: "prompt" };
  if (known.conversation === "gone") return wish === "resume" ? null : anew;
  if (known.conversation === "unspoken") {
    return isStart || known.isPromptChanged ? anew : { isNew: true, says: "owed" };
  }
  if (known.hasMoved && wish !== "restart") return isStart ? anew : null;
  if (known.isCompleted) return isStart ? anew : { isNew: false, says: "nothing" };
  if (known.isPromptChanged && (isStart || known.isPromptOwed)) return { isNew: false, says: "prompt" };
  if (known.isOwed) return { isNew: false, says: "owed" };
  return { isNew: false, says: isStart || known.isTurnOpen ? "continue" : "nothing" };
}
