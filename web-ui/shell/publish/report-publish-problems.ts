import { showToast } from "../../kit/toast-store.js";
import type { PublishedDesign } from "./publish-design.js";

/** Notifies the user of everything that failed although the design was published. */
export function reportPublishProblems({ dnaSyncAlert, siteAlert, showcaseError }: PublishedDesign): void {
  if (dnaSyncAlert)
    showToast(
      `Published, but not synced to the DNA repo. ${dnaSyncAlert.title}. ${dnaSyncAlert.hint}`,
      "warn",
    );
  if (siteAlert) showToast(siteAlert, "warn");
  if (showcaseError) showToast(`Main publish OK, showcase sync failed. ${showcaseError}`, "warn");
}
