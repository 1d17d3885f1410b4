import type { ProjectCards, SessionMap } from "../shell/project-records.js";

export interface ContextWarningProps {
  slug: string;
  sessionMap: SessionMap | undefined;
  cards: ProjectCards;
}

/** Asks whether to compact the live session with the largest context. */
export function ContextWarning(_: ContextWarningProps) {
  return null;
}
