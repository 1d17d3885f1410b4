import type { AppConfig } from "../../common/records/config.js";
import type { ChipServices } from "../agents/context.js";
import { removeChipRunFiles } from "./chip-files.js";

/** What the life of a session, and what drafts mails, need of capabilities. */
export function createChipServices(config: AppConfig): ChipServices {
  return {
    removeChipRunFiles,
    async appSkillRunOptions(system, tools) {
      const { appSkillRunOptions } = await import("./chips/skills/run-options.js");
      return appSkillRunOptions(config, system, tools);
    },
  };
}
