import { withoutTrailingSlashes } from "../../../common/without-end.js";
import { ORG_NOT_SET_UP_MESSAGE } from "../../store/cloud/feature-gates.js";
import type { CloudAccess } from "../../store/context.js";
import { putText, uploadFailure } from "../publish/design-object.js";
import type { ShowcaseHistory } from "./history-rules.js";

export interface ShowcaseUpload {
  html: string;
  /** Only set if the team's machines share the gallery. */
  history?: ShowcaseHistory;
  publicUrl?: string;
  r2BaseUrl: string | undefined;
  r2Bucket: string | undefined;
  brain: CloudAccess;
}

/** Uploads the gallery and returns its address. */
export async function uploadShowcase(upload: ShowcaseUpload): Promise<{ url: string }> {
  const { html, history, publicUrl, r2BaseUrl, r2Bucket, brain } = upload;
  if (!r2BaseUrl?.trim()) throw new Error(ORG_NOT_SET_UP_MESSAGE);
  if (!r2Bucket?.trim())
    throw new Error(
      "Showcase upload to R2 needs the designs bucket the public URL is bound to, and none was given.",
    );
  try {
    if (history) {
      // Everybody can read the gallery's files, so this leaves out where the organization stores them.
      const { home: _, storage: __, ...shared } = history;
      await putText(brain, "showcase/history.json", JSON.stringify(shared, null, 2));
    }
    await putText(brain, "showcase/index.html", html);
  } catch (error) {
    throw new Error(`Showcase upload to R2 failed: ${uploadFailure(error)}`);
  }
  return { url: publicUrl?.trim() || withoutTrailingSlashes(r2BaseUrl) };
}
