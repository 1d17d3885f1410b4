/*
 * Puts the review of a scope on one screen: toolbar, notices, project dates, milestones with their
 * items, and the document's text beside them. The review state holds the document and how saving
 * went, and each edit goes into it through editReview and comes back by rendering this component.
 * Only the selection, the open field for a new item and the focused reference live here, so they
 * are lost when the screen is left. Actions on several items take the selection, change the
 * document and then clear the selection.
 */
import { useCallback, useState } from "react";
import type { ScopeItem } from "../../../common/records/scope.js";
import { withProjectDates } from "../../../common/scope/project-start.js";
import {
  addScopeItem,
  deleteScopeItems,
  mergeChosenItems,
  moveScopeItems,
  type ScopeEdit,
  scopeReviewProblem,
} from "../../../common/scope/review.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { DateInput } from "../../kit/date-input.js";
import { Field } from "../../kit/field.js";
import { KeptState, useKeptState } from "../kept-state.js";
import { ReviewNotices } from "./review-notices.js";
import { ReviewToolbar } from "./review-toolbar.js";
import { type FocusedReference, ScopeDocumentPane } from "./scope-document-pane.js";
import { ScopeItemEditor } from "./scope-item-editor.js";
import { ScopeMilestoneEditor } from "./scope-milestone-editor.js";
import { ScopeNotice } from "./scope-notice.js";
import {
  discardEdits,
  editReview,
  isEdited,
  type ReviewState,
  reloadReview,
  saveReview,
  saveWithFile,
  saveWithoutFile,
  withUndo,
} from "./scope-work.js";

export interface ScopeReviewChecklistProps {
  slug: string;
  review: ReviewState;
  /** The document's text. Null if it is no longer available. */
  text: string | null;
  /** The ids of all items that work may still be linked to. A new item must not get one of them. */
  knownItemIds: readonly string[];
  /**
   * Called after a save that succeeded, whichever button started it. A failed save shows its
   * notice here instead.
   */
  onSaved?: () => void;
  /** Only set for a document that was just read. */
  onDiscard?: () => void;
}

/**
 * One shared set, so that clearing a selection that is already empty sets the same value and React
 * has nothing to render.
 */
const NOTHING: ReadonlySet<string> = new Set();

/** Lets the user correct what Claude found in a document, or the saved scope. */
export function ScopeReviewChecklist(props: ScopeReviewChecklistProps) {
  const { slug, review, text, knownItemIds, onSaved, onDiscard } = props;
  // Subscribes to the whole state, so each keystroke in an item renders this component. The
  // memoized rows keep that cheap, as long as their props stay the same.
  const state = useKeptState(review, (whole) => whole);
  const { doc, blocked, isSaving, failure, base } = state;
  // May hold ids of items that the document no longer has, for example after the scope was
  // reloaded. Counts must therefore be taken from the document's items.
  const [selection, select] = useState(NOTHING);
  // The id of the milestone whose field for a new item is open. As there is a single value,
  // opening one field closes another. The toolbar's button opens the first milestone's field, or
  // none if there are no milestones.
  const [addingTo, setAddingTo] = useState<string | null>(null);
  // Created once, and not subscribed to here. Moving the pointer across the rows therefore renders
  // the document pane but not the checklist.
  const [focus] = useState(() => new KeptState<FocusedReference>({ reference: null }));
  // Keeps its identity, because the memoized rows get it as a prop.
  const onFocusReference = useCallback((reference: string) => focus.change({ reference }), [focus]);
  // Works from the selection that React passes in, so it needs no dependencies and stays the same
  // function for all rows. It builds a new set each time, because React would not notice a change
  // inside the old one: unticking a in {a, b} gives a new {b}.
  const onSelect = useCallback(
    (id: string, isSelected: boolean) =>
      select((before) => new Set(isSelected ? [...before, id] : [...before].filter((other) => other !== id))),
    [],
  );

  // True for a document that was just read, even without a change, so its first save isn't held
  // back.
  const edited = isEdited(state);
  const problem = scopeReviewProblem(doc);
  // Comes first among the obstacles of the save button: an unchanged scope gives this reason even
  // if it also has a problem. Discarding edits is held back by it as well.
  const unedited = edited ? null : "Nothing has been changed yet.";
  // Counts the selected items that still exist. With a, b and c selected and c gone from the
  // document, this is 2.
  const chosen = doc.items.filter(({ id }) => selection.has(id)).length;
  // Runs an edit on the selected ids and then clears the selection, because merged or deleted
  // items can no longer be chosen. Merging and deleting wrap this in withUndo, which remembers the
  // document before the edit. Moving does not, as it deletes no text.
  const editChosen = (edit: (ids: ReadonlySet<string>) => ScopeEdit) => {
    editReview(review, () => edit(selection));
    select(NOTHING);
  };
  // All ways of saving end here, with or without a file, so that onSaved runs after each that
  // succeeds.
  const finish = async (saving: Promise<boolean>) => {
    if (await saving) onSaved?.();
  };
  // The save button leaves confirmReplace false. It is true only when the user chooses to replace
  // in the notice of a failed save.
  const save = (confirmReplace = false) => finish(saveReview(slug, review, confirmReplace));
  // Items that aren't blocked have no entry, so their rows get undefined and show no links. The
  // map is new on each render, but the lists in it are those of the state, so the rows' props
  // don't change with it.
  const linksOf = new Map(blocked.map(({ item, links }) => [item.id, links]));
  // The key is the item's id, so a row keeps its place in the page and its focus while the text in
  // it changes.
  const rowOf = (item: ScopeItem) => (
    <ScopeItemEditor
      key={item.id}
      review={review}
      item={item}
      text={text}
      isSelected={selection.has(item.id)}
      links={linksOf.get(item.id)}
      onSelect={onSelect}
      onFocusReference={onFocusReference}
    />
  );

  // The fieldset locks the controls while a save runs. editReview ignores edits during that time
  // too, so a change made then would be lost.
  return (
    <div className="@container">
      <fieldset disabled={isSaving} className="flex min-w-0 flex-col gap-4">
        <ReviewToolbar
          milestones={doc.milestones}
          chosen={chosen}
          onAdd={() => setAddingTo(doc.milestones[0]?.id ?? null)}
          onMerge={() =>
            withUndo(review, `Merged ${counted(chosen, "item")}.`, () =>
              editChosen((ids) => mergeChosenItems(doc, ids)),
            )
          }
          onDelete={() =>
            withUndo(review, `Deleted ${counted(chosen, "item")}.`, () =>
              editChosen((ids) => deleteScopeItems(doc, ids)),
            )
          }
          onMove={(milestoneId) => editChosen((ids) => moveScopeItems(doc, ids, milestoneId))}
        >
          {base.baseVersion === null ? (
            <Button type="button" variant="ghost" size="sm" onClick={onDiscard}>
              Discard
            </Button>
          ) : (
            <Button
              type="button"
              variant="ghost"
              size="sm"
              obstacle={unedited}
              onClick={() => {
                // withUndo must wrap the discarding, because it remembers the edits before they
                // go. Its undo brings back the texts, but not the selection that is cleared next.
                withUndo(review, "Discarded your edits.", () => discardEdits(review));
                select(NOTHING);
              }}
            >
              Discard edits
            </Button>
          )}
          <Button
            type="button"
            variant="primary"
            size="sm"
            // Not disabled, because a disabled button would ignore the click that leaves a date field, and the date
            // only counts once its field is left.
            obstacle={unedited ?? problem ?? (failure?.kind === "reload" ? "Reload the scope first." : null)}
            onClick={() => void save()}
          >
            {isSaving ? "Saving…" : "Save scope"}
          </Button>
        </ReviewToolbar>
        <ReviewNotices
          failure={failure}
          onKeep={() => review.change({ failure: null })}
          onReplace={() => void save(true)}
          onReload={() => void reloadReview(slug, review)}
          onFile={(file) =>
            void finish(file ? saveWithFile(slug, review, file) : saveWithoutFile(slug, review))
          }
        />
        {problem && <ScopeNotice tone="warn">{problem}</ScopeNotice>}
        {text === null && (
          <p className="text-muted">Upload the document again to see it beside the checklist.</p>
        )}
        <div
          className={
            text === null
              ? ""
              : "grid grid-cols-[minmax(0,1fr)] gap-5 @4xl:grid-cols-[minmax(0,3fr)_minmax(0,2fr)]"
          }
        >
          <div className="flex min-w-0 flex-col gap-4">
            <div className="flex flex-wrap gap-4">
              <Field label="Project start">
                <DateInput
                  value={doc.projectStart}
                  onChange={(date) =>
                    editReview(review, (now) => ({
                      doc: withProjectDates(now, date, now.projectEnd),
                      merges: [],
                    }))
                  }
                />
              </Field>
              <Field label="Project end">
                <DateInput
                  value={doc.projectEnd}
                  onChange={(date) =>
                    editReview(review, (now) => ({
                      doc: withProjectDates(now, now.projectStart, date),
                      merges: [],
                    }))
                  }
                />
              </Field>
            </div>
            {doc.dateNote && <ScopeNotice tone="review">{doc.dateNote}</ScopeNotice>}
            {doc.milestones.map((milestone) => (
              <ScopeMilestoneEditor
                key={milestone.id}
                review={review}
                milestone={milestone}
                isAdding={addingTo === milestone.id}
                onAdding={setAddingTo}
                onAdd={(id, title) => editReview(review, (now) => addScopeItem(now, id, title, knownItemIds))}
                onFocusReference={onFocusReference}
              >
                {doc.items.filter(({ milestoneId }) => milestoneId === milestone.id).map(rowOf)}
              </ScopeMilestoneEditor>
            ))}
            {doc.exclusions.length > 0 && (
              <details>
                <summary className="cursor-pointer text-muted">
                  {counted(doc.exclusions.length, "out-of-scope statement")}
                </summary>
                <ul className="flex list-disc flex-col gap-1 pt-2 pl-5">
                  {doc.exclusions.map(({ id, text: statement, sourceRef }) => (
                    <li key={id} className="wrap-anywhere">
                      {statement} <span className="text-faint">({sourceRef})</span>
                    </li>
                  ))}
                </ul>
              </details>
            )}
          </div>
          {text !== null && (
            <div className="@4xl:sticky @4xl:top-12 @4xl:self-start">
              <ScopeDocumentPane fileName={base.fileName} text={text} focus={focus} />
            </div>
          )}
        </div>
      </fieldset>
    </div>
  );
}
