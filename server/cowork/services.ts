import type { AppConfig } from "../../common/records/config.js";
import type { ChipServices } from "../agents/context.js";
import { removeChipRunFiles } from "./chip-files.js";

/** The functions for chips that sessions and mail drafts need. */
export function createChipServices(config: AppConfig): ChipServices {
  return {
    removeChipRunFiles,
    async appSkillRunOptions(system, tools) {
      const { appSkillRunOptions } = await import("./chips/skills/run-options.js");
      return appSkillRunOptions(config, system, tools);
    },
  };
}
