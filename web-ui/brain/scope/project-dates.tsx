/*
 * Shows the project's start and end dates and saves as soon as the user picks one, without a
 * separate save button. The picked pair is kept in `saving` while the request runs, which also
 * disables both inputs, so one save ends before another can start. Afterwards the inputs show the
 * dates of the `scope` prop again. A failed save leaves a message below the inputs.
 */
import { useState } from "react";
import type { ScopeRecord } from "../../../common/records/scope.js";
import { scopeSaveInput } from "../../../common/scope/save.js";
import { DateInput } from "../../kit/date-input.js";
import { Field } from "../../kit/field.js";
import { scopeSaveErrorNotice } from "../../shell/scope/save-errors.js";
import { ScopeNotice } from "../../shell/scope/scope-notice.js";
import { refreshScope, saveScope } from "../../shell/scope/scope-work.js";

interface ProjectDatesProps {
  slug: string;
  scope: ScopeRecord;
  /**
   * Whether the review of the same document has unsaved edits. The user has to save or discard them before changing the
   * dates.
   */
  isReviewEdited: boolean;
}

/** The project's start and end. Phases that are planned in weeks move along with them. */
export function ProjectDates({ slug, scope, isReviewEdited }: ProjectDatesProps) {
  const [saving, setSaving] = useState<{ start: string | null; end: string | null } | null>(null);
  const [failure, setFailure] = useState<string | null>(null);
  const { projectStart, projectEnd } = scope.doc;
  // During a save the picked dates win over the stored ones, so the input doesn't jump back to the
  // old date while the request runs.
  const shown = saving ?? { start: projectStart, end: projectEnd };
  // Takes both dates, although the user changes one at a time. The handlers spread `shown` and
  // replace one end: a new start with an unchanged end sends the new start and the current end.
  const save = async (dates: typeof shown) => {
    setSaving(dates);
    setFailure(null);
    try {
      await saveScope(scopeSaveInput(slug, scope, dates.start, dates.end));
    } catch (error) {
      const { message, refetch } = scopeSaveErrorNotice(error, scope.doc);
      setFailure(message);
      // Runs before `saving` is cleared, so the inputs stay disabled until the newer scope has
      // been requested and the wait is over.
      if (refetch) await refreshScope(slug);
    }
    setSaving(null);
  };
  return (
    <div className="flex flex-col gap-3">
      <fieldset disabled={saving !== null || isReviewEdited} className="flex flex-wrap gap-4">
        <Field label="Project start">
          <DateInput value={shown.start} onChange={(start) => void save({ ...shown, start })} />
        </Field>
        <Field label="Project end">
          <DateInput value={shown.end} onChange={(end) => void save({ ...shown, end })} />
        </Field>
      </fieldset>
      {isReviewEdited && <ScopeNotice tone="warn">Save or discard your review edits first.</ScopeNotice>}
      {failure && (
        <ScopeNotice tone="blocked" role="alert">
          {failure}
        </ScopeNotice>
      )}
    </div>
  );
}
