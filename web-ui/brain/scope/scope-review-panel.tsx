/*
 * Decides which step of the scope work the user sees: checking a draft, uploading a document, or
 * editing the saved scope. The choice depends on the work state kept for the slug and on the
 * `state` and `review` props. The checks run in that order, so a draft hides the other two.
 * Buttons here change the kept work state, and the panel then renders the step that fits it.
 */
import type { ScopeState } from "../../../common/records/scope.js";
import { Button } from "../../kit/button.js";
import { useKeptState } from "../../shell/kept-state.js";
import { ScopeReviewChecklist } from "../../shell/scope/scope-review-checklist.js";
import { ScopeUploadStep } from "../../shell/scope/scope-upload-step.js";
import { discardDraft, type ReviewState, scopeWorkOf } from "../../shell/scope/scope-work.js";
import { UnassignedLinks } from "./unassigned-links.js";

interface ScopeReviewPanelProps {
  slug: string;
  state: ScopeState;
  /** The review of the saved scope. Null if there is none. */
  review: ReviewState | null;
}

/** Lets the user turn a document into the scope, and correct the saved scope. */
export function ScopeReviewPanel({ slug, state, review }: ScopeReviewPanelProps) {
  const { scope, links, unassignedLinks } = state;
  const work = scopeWorkOf(slug);
  const { draft, isReplacing, step, text } = useKeptState(work, (whole) => whole);
  // Item ids in the current scope plus those that links still point to. A link can name an item
  // that is no longer in the document, so the document alone would miss some ids. The list can
  // hold duplicates.
  const knownItemIds = [
    ...(scope?.doc.items.map(({ id }) => id) ?? []),
    ...[...links, ...unassignedLinks].map(({ itemId }) => itemId),
  ];
  // Comes before the upload check, so a finished draft is shown even while `isReplacing` is still
  // set.
  if (draft) {
    return (
      <ScopeReviewChecklist
        slug={slug}
        review={draft}
        text={text?.text ?? null}
        knownItemIds={knownItemIds}
        onDiscard={() => discardDraft(slug)}
      />
    );
  }
  // Without a saved scope there is nothing to edit, so the upload step is shown. With one, it is
  // shown while the user replaces the scope or a step is in progress.
  if (!scope || !review || isReplacing || step) {
    // Also clears the failure, so an old error is not kept after the user leaves the upload step.
    // Cancel is offered only if there is a saved scope to go back to.
    const cancel = () => work.change({ isReplacing: false, failure: null });
    return <ScopeUploadStep slug={slug} onCancel={scope ? cancel : null} />;
  }
  // The kept text may belong to another upload. It is passed on only if its file name equals that
  // of the saved scope; otherwise the checklist gets null.
  return (
    <div className="flex flex-col gap-4">
      <UnassignedLinks slug={slug} doc={scope.doc} links={unassignedLinks} />
      <div className="flex flex-wrap items-center justify-between gap-3">
        <p className="text-muted">Edit the saved scope here. Changes apply when you click Save scope.</p>
        <Button type="button" size="sm" onClick={() => work.change({ isReplacing: true })}>
          Upload a new version
        </Button>
      </div>
      <ScopeReviewChecklist
        slug={slug}
        review={review}
        text={text?.fileName === scope.fileName ? text.text : null}
        knownItemIds={knownItemIds}
      />
    </div>
  );
}
