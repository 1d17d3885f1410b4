/*
 * Bundles functions for designs, the studio and checks of a site into objects that other code
 * calls without importing the modules behind them. Most entries import their module on the first
 * call and pass their arguments straight on. The module system keeps what it has loaded, so later
 * calls reuse it.
 */
import { designOutputDir } from "../../common/designs/slugs.js";
import type { AppConfig } from "../../common/records/config.js";
import type { DesignServices } from "../agents/context.js";
import { designSkillInstruction } from "./designs/design-skill.js";
import { resolveStoredUpload, storeDesignUpload } from "./designs/design-uploads.js";
import { setDnaRepoSettings } from "./repo/repo-name.js";
import { resolveStudioClient } from "./studio/studio-client.js";

const loadHistory = () => import("./repo/layout-history.js");
const loadGeo = () => import("./publish/geo-check.js");

/**
 * The functions for designs and the studio that sessions use. Short commands create them too, so most code is imported
 * only when it is needed.
 */
export function createDesignServices(config: AppConfig): DesignServices {
  // Runs at creation, not on first use, so the repo settings are in place before any function
  // below can be called.
  setDnaRepoSettings(config);
  return {
    designSkillInstruction,
    // Import the code for archives only now, because few sessions need it.
    async placeDesignExample(...example) {
      return (await import("./designs/place-example.js")).placeExampleInWorktree(...example);
    },
    async restoreDesignFromRepo(...design) {
      return (await import("./repo/restore-design.js")).restoreDesignFromRepo(...design);
    },
    async bringPublishedDesign(...design) {
      const { bringPublishedDesign } = await import("./publish/bring-published.js");
      const { pushed, repoPath } = await bringPublishedDesign(...design);
      // A path is returned only if something was pushed; null tells the caller that there is
      // nothing new.
      return pushed ? repoPath : null;
    },
    async prepareSiteBranch(...site) {
      return (await import("./updates/site-branch.js")).prepareSiteBranch(...site);
    },
    async refreshPages(...pages) {
      return (await import("./updates/site-branch.js")).refreshPages(...pages);
    },
    async savePages({ dnaOutputSlug }, checkout) {
      const { saveCardPages } = await import("./updates/merge-site.js");
      // The folder is derived from the card's output slug, so callers pass the slug and never a
      // path.
      await saveCardPages({ checkout, folder: designOutputDir(dnaOutputSlug) });
    },
    storeDesignUpload,
    resolveStoredUpload,
    copyLayoutHistory: async (folder) => (await loadHistory()).copyLayoutHistory(folder),
    // Starts the rebuild and returns at once, so callers can't wait for it. `copyLayoutHistory`
    // above is different: its promise settles when the copy is done.
    rebuildLayoutHistory: () => void loadHistory().then(({ refreshLayoutHistory }) => refreshLayoutHistory()),
    async resolveStudioClient() {
      // This calls the imported function, not the method of the same name, because a method's name
      // isn't in scope in its own body. An error object is returned as it is, and a client is
      // wrapped, so callers can tell them apart by the key.
      const studio = resolveStudioClient(config);
      return "error" in studio ? studio : { client: studio };
    },
  };
}

/** The functions with which Cowork lets an agent improve a site for AI answer engines. */
export function createGeoServices() {
  // `check` doesn't look for the detector itself. The caller gets it from `findDetector` and
  // passes it in, so one search can serve several checks.
  return {
    async siteFolder(folder: string, slug?: string | null) {
      const { resolveDesignIndex } = await import("./publish/design-index.js");
      return (await resolveDesignIndex(folder, slug)).dir;
    },
    findDetector: async () => (await loadGeo()).findGeoDetector(),
    check: async (detector: string, folder: string, timeoutMs?: number) =>
      (await loadGeo()).runGeoCheck(detector, folder, timeoutMs),
  };
}
