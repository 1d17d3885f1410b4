import type { AppConfig } from "../../common/records/config.js";
import type { DesignServices } from "../agents/context.js";
import { designSkillInstruction } from "./designs/design-skill.js";
import { placeDesignExample, resolveStoredUpload, storeDesignUpload } from "./designs/design-uploads.js";
import { resolveDesignIndex } from "./publish/design-index.js";
import { findGeoDetector, runGeoCheck } from "./publish/geo-check.js";
import { copyLayoutHistory, refreshLayoutHistory } from "./repo/layout-history.js";
import { recoverDesignFromPages, restoreDesignFromRepo } from "./repo/restore-design.js";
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
    async resolveStudioClient() {
      const studio = resolveStudioClient(config);
      return "error" in studio ? studio : { client: studio };
    },
  };
}

/** What Cowork needs to let an agent improve a site for AI answer engines. */
export function createGeoServices() {
  return {
    siteFolder: async (folder: string, slug?: string | null) => (await resolveDesignIndex(folder, slug)).dir,
    findDetector: findGeoDetector,
    check: runGeoCheck,
  };
}
