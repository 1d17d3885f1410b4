import { z } from "zod";
import type { reviewNotes } from "../../../../common/reviews/card-request.js";
import { designRevisionPrompt } from "../../../../common/reviews/prompt-text.js";
import type { ReviewFile } from "../../../agents/session/context-files/review-files.js";
import type { PublishedPages } from "../published-design.js";
import { type Annotation, buildFeedbackCard } from "./build-feedback-card.js";
import type { ReviewedDesign } from "./reviewed-design.js";

const text = z.string().nullish();

/** A client's review. The team cloud keeps it until a card has been created from it. */
export const feedbackSchema = z.object({
  id: z.string().min(1),
  version: z.number().nullable().catch(null),
  reviewer_name: text,
  page_url: text,
  /** The client's comments and their positions, as JSON. */
  annotations_json: text,
  /** Relative to the cloud's address for screenshots. */
  screenshot_url: text,
  design_card_id: text,
});
export type Feedback = z.infer<typeof feedbackSchema>;

const fraction = z.number().catch(0);
const word = z.string().optional().catch(undefined);
const annotationsSchema = z.array(
  z.object({
    id: word,
    comment: z.string().catch(""),
    pageUrl: z.string().catch(""),
    location: z
      .object({ elementText: word, selector: word, x: fraction, y: fraction })
      .catch({ elementText: undefined, selector: undefined, x: 0, y: 0 }),
  }),
);

export interface FeedbackCard {
  columnId: string;
  title: string;
  prompt: string;
  review: Parameters<typeof reviewNotes>[0];
  /** The published pages from which the card continues, if the design has no card. */
  pages?: PublishedPages | null | undefined;
}

export interface FeedbackImport {
  screenshotBaseUrl: string;
  fetchUnconsumed(): Promise<Feedback[]>;
  hasCardForFeedback(id: string): Promise<boolean>;
  /** Returns whether this machine may create the card, because several machines may try at the same time. */
  claim(id: string): Promise<boolean>;
  resolveDesign(row: Feedback): Promise<ReviewedDesign>;
  fetchFiles(commentIds: readonly string[]): Promise<ReviewFile[]>;
  ensureColumn(): Promise<string>;
  createCard(card: FeedbackCard): Promise<void>;
  markConsumed(id: string): Promise<void>;
}

/**
 * Creates a card for each review that has none yet, unless another machine has claimed it. Returns how many were
 * created. Reviews that fail are offered again.
 */
export async function importReviewFeedback(deps: FeedbackImport): Promise<number> {
  let count = 0;
  for (const row of await deps.fetchUnconsumed()) {
    try {
      if (!(await deps.hasCardForFeedback(row.id))) {
        if (!(await deps.claim(row.id))) continue;
        await makeCard(deps, row);
        count += 1;
      }
      await deps.markConsumed(row.id);
    } catch {
      // Continue with the other reviews.
    }
  }
  return count;
}

const NO_PAGES = "If `output/` has none of these pages, build nothing and say so.";

async function makeCard(deps: FeedbackImport, row: Feedback): Promise<void> {
  const { id, version, reviewer_name, page_url, screenshot_url } = row;
  const { designCardId, designTitle, pages } = await deps.resolveDesign(row);
  const pageUrl = page_url ?? "";
  const annotations = annotationsSchema.parse(JSON.parse(row.annotations_json || "[]"));
  const threadIds = annotations.flatMap((annotation) => annotation.id || []);
  const { title, body } = buildFeedbackCard({
    designTitle,
    version,
    reviewerName: reviewer_name ?? "",
    pageUrl,
    annotations: await withFiles(deps, annotations, threadIds),
    screenshotUrl: screenshot_url ? deps.screenshotBaseUrl + screenshot_url : null,
  });
  await deps.createCard({
    columnId: await deps.ensureColumn(),
    title,
    prompt: designRevisionPrompt(version, pages === null ? `${body}\n\n${NO_PAGES}` : body),
    pages,
    review: {
      id,
      threadIds,
      ...(designCardId && { designLink: { designCardId, version: version ?? 0, pageUrl } }),
    },
  });
}

async function withFiles(
  { fetchFiles }: FeedbackImport,
  annotations: readonly Annotation[],
  threadIds: readonly string[],
): Promise<Annotation[]> {
  const files = threadIds.length > 0 ? await fetchFiles(threadIds).catch(() => []) : [];
  return annotations.map((annotation) => ({
    ...annotation,
    files: files.filter(({ thread_id }) => annotation.id && thread_id === annotation.id),
  }));
}
