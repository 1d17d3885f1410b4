import type { DesignServices } from "../../agents/context.js";

/** What an agent with the design skill is told first, and a blank line; empty without that skill. */
export const designSkillInstruction: DesignServices["designSkillInstruction"] = () => "";
