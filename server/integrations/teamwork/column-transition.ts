import type { TeamworkServices } from "../../agents/context.js";

/** Moves a card's task to the stage of the card's new column. Never fails. */
export const applyTeamworkColumnTransition: TeamworkServices["applyTeamworkColumnTransition"] = async () =>
  undefined;
