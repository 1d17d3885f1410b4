import { formatScopeDate } from "../../../common/scope/dates.js";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { ScopeReviewChecklist } from "../../shell/scope/scope-review-checklist.js";
import { ScopeUploadStep } from "../../shell/scope/scope-upload-step.js";
import { discardDraft } from "../../shell/scope/scope-work.js";
import type { RegisteredProject } from "./use-brain-step.js";
import type { ScopeStepState } from "./use-scope-step.js";

interface ScopeStepProps {
  project: RegisteredProject;
  state: ScopeStepState;
  /** Whether the team cloud is connected. Null until that is known. */
  isCloudOn: boolean | null;
  onSaved: () => void;
  onOpenScope?: (projectId: string) => void;
}

/**
 * Lets the user enter the scope that was agreed with the client. It is stored in the team cloud, so a project that is
 * only on this machine has none.
 */
export function ScopeStep({ project, state, isCloudOn, onSaved, onOpenScope }: ScopeStepProps) {
  const { id, slug, cloudSynced, cloudError } = project;
  const { scope, failure, draft, text } = state;
  if (!cloudSynced) {
    return (
      <p className="note-width wrap-anywhere">
        {cloudError
          ? `The project was added on this machine but not to Voxbury. ${cloudError}`
          : isCloudOn === false
            ? "Scope needs Voxbury. Turn it on in Settings → Connections → Voxbury."
            : "Scope needs the project to sync to Voxbury. Turn it on in Project Settings."}
      </p>
    );
  }
  if (draft) {
    return (
      <ScopeReviewChecklist
        slug={slug}
        review={draft}
        text={text}
        knownItemIds={[]}
        onSaved={onSaved}
        onDiscard={() => discardDraft(slug)}
      />
    );
  }
  if (scope === undefined) {
    return failure ? (
      <Failure>{`Could not load the scope: ${failure}`}</Failure>
    ) : (
      <p className="text-muted">Loading the scope…</p>
    );
  }
  if (scope === null) return <ScopeUploadStep slug={slug} onCancel={null} />;
  return (
    <div className="flex flex-wrap items-center gap-3">
      <p className="wrap-anywhere">
        {`Scope: ${scope.fileName}, version ${scope.version}, saved ${formatScopeDate(scope.savedAt)}`}
      </p>
      {onOpenScope && (
        <Button type="button" size="sm" onClick={() => onOpenScope(id)}>
          Open in Scope view
        </Button>
      )}
    </div>
  );
}

/** The button that leads to the next step. There is no "Back" button, because the project has already been created. */
export function ScopeAction({ state, onNext }: { state: ScopeStepState; onNext: () => void }) {
  const { scope, isExtracting, confirmLoss } = state;
  if (scope !== null) {
    return (
      <Button type="button" variant="primary" onClick={onNext}>
        Next
      </Button>
    );
  }
  const skip = async () => {
    if (await confirmLoss("Skip")) onNext();
  };
  return (
    <Button type="button" disabled={isExtracting} onClick={() => void skip()}>
      Skip
    </Button>
  );
}
