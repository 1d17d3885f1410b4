/** What is known about a card's earlier agent when a new one is requested. */
export interface KnownWork {
  /** "unspoken": the agent was interrupted before it received anything, so a new conversation lacks nothing. */
  conversation: "here" | "gone" | "unspoken";
  /** Whether the conversation refers to another folder than the one where the card should be worked on now. */
  hasMoved: boolean;
  isCompleted: boolean;
  /** Whether the card's prompt has changed since the agent was started. */
  isPromptChanged: boolean;
  /** Whether the agent never received the prompt that it was started with. */
  isPromptOwed: boolean;
  /** Whether there are texts that the agent hasn't received yet. */
  isOwed: boolean;
  isTurnOpen: boolean;
}

export interface Course {
  /** Whether to start a new conversation, which knows nothing of the earlier one. */
  isNew: boolean;
  /**
   * What to tell the agent. "prompt": the card's prompt, composed as for a first start. "owed": the texts that the
   * agent hasn't received yet.
   */
  says: "prompt" | "owed" | "continue" | "nothing";
}

/**
 * Decides how an agent continues with a card, no matter who requested it. Null for a resume if this machine has nothing
 * to continue, or if the conversation refers to another folder. The user is then asked whether to start over.
 */
export function chooseCourse(known: KnownWork, action: "start" | "resume" | "restart"): Course | null {
  const isStart = action === "start";
  const startOver: Course = { isNew: true, says: "prompt" };
  if (known.conversation === "gone") return action === "resume" ? null : startOver;
  if (known.conversation === "unspoken") {
    return isStart || known.isPromptChanged ? startOver : { isNew: true, says: "owed" };
  }
  if (known.hasMoved && action !== "restart") return isStart ? startOver : null;
  if (known.isCompleted) return isStart ? startOver : { isNew: false, says: "nothing" };
  if (known.isPromptChanged && (isStart || known.isPromptOwed)) return { isNew: false, says: "prompt" };
  if (known.isOwed) return { isNew: false, says: "owed" };
  return { isNew: false, says: isStart || known.isTurnOpen ? "continue" : "nothing" };
}
