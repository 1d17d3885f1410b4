/*
 * Keeps the fields of the search review as a draft, turns them into a request, and adds the export
 * that the server reads from a spreadsheet. `fieldsOf` goes the opposite way to `requestOf`: it
 * fills the form from an earlier request.
 */
import { isObject, textOf } from "../../../common/json.js";
import { base64OfFile } from "../../kit/base64.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { longCall, type RpcInputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import type { Asked } from "../jobs/asked.js";

type ReviewRequest = RpcInputs["coworker"]["runGscReview"];

interface ReviewFields {
  url: string;
  exportsDir: string;
  focus: string;
  brandTerms: string;
  /** The export that was chosen last, with everything that was read from it. */
  performance: NonNullable<ReviewRequest["performance"]> | null;
}

const EMPTY: ReviewFields = { url: "", exportsDir: "", focus: "", brandTerms: "", performance: null };
const READING = "performance export";
const drafts = new DraftKind<ReviewFields>("search-review", { startsSomething: true });

export type ReviewDraft = Draft<ReviewFields>;

export function useReviewDraft(asked: Asked | undefined): ReviewDraft {
  return useDraft(drafts, asked?.itemId ?? "", asked ? fieldsOf(asked) : EMPTY);
}

/**
 * Each field passes through `textOf`, because an earlier request is loose data. A `performance`
 * that isn't an object becomes null, as if no export had been chosen.
 */
function fieldsOf({ request }: Asked): ReviewFields {
  const { performance } = request;
  return {
    ...EMPTY,
    url: textOf(request.url),
    exportsDir: textOf(request.exportsDir),
    focus: textOf(request.focus),
    brandTerms: textOf(request.brandTerms),
    performance: isObject(performance)
      ? {
          file: textOf(performance.file),
          text: textOf(performance.text),
          tables: textOf(performance.tables),
        }
      : null,
  };
}

/**
 * Trims the texts and leaves out blank ones: " rank higher " is sent as "rank higher", and "  "
 * isn't sent. `url` is set again after the filter, so that it is present even when blank.
 */
export function requestOf({ performance, ...fields }: ReviewFields): ReviewRequest {
  const texts = Object.entries(fields).map(([name, text]) => [name, text.trim()]);
  return {
    ...Object.fromEntries(texts.filter(([, text]) => text)),
    url: fields.url.trim(),
    ...(performance && { performance }),
  };
}

export const useIsReadingExport = () => useIsUnderWay(READING);

export function readPerformanceExport(draft: ReviewDraft, file: File): Promise<unknown> {
  return runOnceAtATime(READING, async () => {
    const fill = draft.awaitAnswer();
    try {
      const input = { xlsxBase64: await base64OfFile(file), brandTerms: draft.value.brandTerms.trim() };
      const { text, tables } = await server.seo.readPerformance.mutate(input, longCall);
      fill({ performance: { file: file.name, text, tables } });
    } catch (error) {
      // Catches a failure to encode the file as well as one of the server call. `fill` isn't
      // called then, and the error doesn't reach the caller, which drops the promise.
      showToast(errorSentence(error, "Couldn't read that export"), "error");
    }
  });
}
