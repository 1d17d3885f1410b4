import { cardDesign } from "../../../common/designs/card-design.js";
import type { Card } from "../../../common/records/board.js";
import { recordDesignRevision } from "../repo/record-revision.js";

interface Feedback {
  id: string;
  body: string;
  version: number | null;
}

/** Records what a client wanted changed in a design, so that agents can consider it in later designs. */
export async function recordFeedback(
  design: Readonly<Card>,
  { id: feedbackId, body: feedbackBody, version }: Feedback,
): Promise<void> {
  const { client, title, folder } = cardDesign(design);
  await recordDesignRevision({
    clientSlug: client,
    designSlug: folder,
    designTitle: title,
    feedbackId,
    feedbackBody,
    version,
  });
}
