export interface CardToMirror {
  /** The team cloud's address, if there is one. */
  workersUrl: string | null;
  slug: string;
  cardId: string;
  cardTitle: string;
  cardPrompt: string;
  tasklistId: number;
  assigneeUserIds?: number[];
  dueDays?: number;
  workflowId?: number;
  stageId?: number;
}

/** Makes a task for a card; null when Teamwork is not set up on this machine. */
export async function syncCardToTeamwork(_card: CardToMirror): Promise<{ id: number; url: string } | null> {
  return null;
}
