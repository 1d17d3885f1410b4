import type { AppConfig } from "../../common/records/config.js";
import type { DesignServices } from "../agents/context.js";
import { designSkillInstruction } from "./designs/design-skill.js";
import { placeDesignExample, resolveStoredUpload, storeDesignUpload } from "./designs/design-uploads.js";
import { copyLayoutHistory, refreshLayoutHistory } from "./designs/layout-history.js";
import { recoverDesignFromPages, restoreDesignFromRepo } from "./designs/restore-design.js";
import { resolveStudioClient } from "./studio/studio-client.js";

/** What the life of a session needs of designs and the studio. */
export function createDesignServices(config: AppConfig): DesignServices {
  return {
    designSkillInstruction,
    restoreDesignFromRepo,
    recoverDesignFromPages,
    placeDesignExample,
    storeDesignUpload,
    resolveStoredUpload,
    copyLayoutHistory,
    rebuildLayoutHistory: refreshLayoutHistory,
    resolveStudioClient: () => resolveStudioClient(config),
  };
}
