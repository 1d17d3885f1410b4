/*
 * Copies skills, model and effort from a design's card, and falls back to an empty list of skills
 * whenever that card can't be had.
 */
import { isLiveSiteRequest } from "../../../common/reviews/live-site.js";
import { resolveSkillAliases } from "../../agents/worktrees/skills.js";
import type { CardInput, ProjectBoard } from "../../store/board/board-store.js";

type Settings = Pick<CardInput, "skills" | "model" | "effort">;

/** Returns the settings that a feedback card takes over from the card of its design. */
export async function designCardSettings(
  designCardId: string,
  board: Pick<ProjectBoard, "getCard">,
): Promise<Settings> {
  try {
    // An empty id or a live site's id names no design card, so the board isn't asked.
    const card = designCardId && !isLiveSiteRequest(designCardId) ? await board.getCard(designCardId) : null;
    if (!card) return { skills: [] };
    const { skills = [], model, effort } = card;
    return {
      skills: resolveSkillAliases(skills),
      ...(model && { model }),
      ...(effort && { effort }),
    };
  } catch {
    // A failed lookup counts as a missing card, so the caller never has to handle an error.
    return { skills: [] };
  }
}
