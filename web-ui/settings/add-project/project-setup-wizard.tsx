/*
 * Runs the four steps of adding a project inside one dialog. The files chosen in the first step
 * are copied into `files`, from which the Brain step joins or creates the project; its callback
 * stores the project in `registered` and moves on to Scope. From then on there is no way back, and
 * closing the dialog reports the project instead of cancelling. The hooks of the first three steps
 * live here rather than in the step bodies, so their state outlasts a change of step.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../kit/button.js";
import { DraftScope } from "../../kit/forms/drafts.js";
import { DraftContext } from "../../kit/forms/use-draft.js";
import { Modal } from "../../kit/modal.js";
import { showToast } from "../../kit/toast-store.js";
import { BrainStep } from "./brain-step.js";
import { ConfigureStep } from "./configure-step.js";
import type { FilesChoice } from "./files-choice.js";
import { FilesStep } from "./files-step.js";
import { ScopeAction, ScopeStep } from "./scope-step.js";
import { StepIndicator } from "./step-indicator.js";
import { type BrainStep as BrainState, type RegisteredProject, useBrainStep } from "./use-brain-step.js";
import { useFilesStep } from "./use-files-step.js";
import { useScopeStep } from "./use-scope-step.js";

export interface ProjectSetupWizardProps {
  onClose: () => void;
  /** Called with the project that the wizard has added, or with an existing one that the user chose to open. */
  onDone: (projectId: string) => void;
  /** Called instead of `onDone` if the user opens the scope that was agreed with the client. */
  onOpenScope?: (projectId: string) => void;
}

/**
 * These names are the labels in the step indicator and also the keys of `current` below, so a new
 * step needs an entry there too.
 */
const steps = ["Files", "Brain", "Scope", "Configure"] as const;

/** Adds a project. The second step creates it, and the later steps only add to it. */
export function ProjectSetupWizard({ onClose, onDone, onOpenScope }: ProjectSetupWizardProps) {
  const [step, setStep] = useState<(typeof steps)[number]>("Files");
  // A copy taken when the user presses Next. It stays set when they go back, so the Brain step
  // changes only after the next press.
  const [files, setFiles] = useState<FilesChoice | null>(null);
  // Null until the project exists. The Scope and Configure bodies stay empty without it.
  const [registered, setRegistered] = useState<RegisteredProject | null>(null);
  // The initializer function makes one scope for the wizard's whole life. Forms inside reach it
  // through `DraftContext`, and `close` asks it about unsaved input.
  const [drafts] = useState(() => new DraftScope());

  const filesStep = useFilesStep();
  // `isCloudOn` is null until it is known, and the comparison treats that as off.
  const brainStep = useBrainStep(files, filesStep.isCloudOn === true, (project) => {
    setRegistered(project);
    setStep("Scope");
    // Only for a project that did sync but still reported an error. If it didn't sync, the Scope
    // step shows the error itself, and a toast would repeat it.
    if (project.cloudSynced && project.cloudError) showToast(project.cloudError, "error");
  });
  const scopeStep = useScopeStep(registered);

  // Either question can stop the closing, and the scope is asked about first. The Finish button
  // and the dialog's own close both come through here.
  const close = async () => {
    if (step === "Scope" && !(await scopeStep.confirmLoss("Close"))) return;
    if (!(await drafts.confirmLeave())) return;
    // The project already exists at this point, so even closing early must hand it to the caller.
    if (registered) onDone(registered.id);
    else onClose();
  };

  // All four entries are built on each render and `[step]` picks one. That is why the later bodies
  // test `registered` even though their steps can't be reached without it.
  const current = {
    Files: {
      body: <FilesStep state={filesStep} onOpen={onDone} />,
      footer: (
        <>
          <Button type="button" variant="ghost" onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            // While a folder list is open, picking a folder is the next step, so this button isn't highlighted.
            variant={filesStep.browsing ? "secondary" : "primary"}
            disabled={!filesStep.result}
            onClick={() => {
              setFiles(filesStep.result);
              setStep("Brain");
            }}
          >
            Next
          </Button>
        </>
      ),
    },
    Brain: {
      body: <BrainStep state={brainStep} />,
      footer: (
        <>
          <Button
            type="button"
            variant="ghost"
            data-way-back
            disabled={brainStep.isBusy}
            onClick={() => setStep("Files")}
          >
            Back
          </Button>
          <BrainAction state={brainStep} onOpen={onDone} />
        </>
      ),
    },
    Scope: {
      body: registered && (
        <ScopeStep
          project={registered}
          state={scopeStep}
          isCloudOn={filesStep.isCloudOn}
          onSaved={() => setStep("Configure")}
          onOpenScope={onOpenScope}
        />
      ),
      footer: <ScopeAction state={scopeStep} onNext={() => setStep("Configure")} />,
    },
    Configure: {
      body: registered && <ConfigureStep project={registered} />,
      footer: (
        <Button type="button" variant="primary" onClick={() => void close()}>
          Finish
        </Button>
      ),
    },
  }[step];
  return (
    <DraftContext value={drafts}>
      <Modal
        open
        size={step === "Scope" && scopeStep.draft ? "xl" : "lg"}
        title="Add a project"
        // The size is fixed. Otherwise the dialog would grow when an option opens, and move what the user has just
        // clicked.
        className="h-[min(85vh,41rem)]"
        onClose={() => void close()}
        footer={current.footer}
      >
        <StepIndicator steps={steps} current={steps.indexOf(step)} />
        <StepBody key={step} name={step} isFirst={step === "Files" && files === null}>
          {current.body}
        </StepBody>
      </Modal>
    </DraftContext>
  );
}

/** Takes the focus when the step changes, because the button that was pressed has been replaced. */
function StepBody({ name, isFirst, children }: { name: string; isFirst: boolean; children: ReactNode }) {
  const body = useRef<HTMLElement>(null);
  // Read only on mount. The `key` at the call site mounts a new body for each step, so the effect
  // runs once per step. Only the very first view leaves the focus alone; coming back to Files
  // takes it, because `files` is set by then.
  const takesFocus = useRef(!isFirst);
  useLayoutEffect(() => {
    if (!takesFocus.current) return;
    // Focusing must not scroll by itself, since the next line puts the parent back at the top.
    // Otherwise a new step could start where the last one was scrolled to.
    body.current?.focus({ preventScroll: true });
    body.current?.parentElement?.scrollTo({ top: 0 });
  }, []);
  return (
    <section ref={body} aria-label={name} tabIndex={-1} className="mt-4 outline-none">
      {children}
    </section>
  );
}

function BrainAction({ state, onOpen }: { state: BrainState; onOpen: (projectId: string) => void }) {
  const { draft, isBusy, isLoadingTeam, chosen, verdict, hereId, name } = state;
  const isElsewhere = verdict?.ok === false && verdict.reason === "elsewhere";
  // Joining is refused here, but the project can be opened with its local id. If that id isn't
  // known, the disabled Join button stays.
  if (draft.choice === "join" && isElsewhere && hereId !== null) {
    return (
      <Button type="button" variant="primary" onClick={() => onOpen(hereId)}>
        Open it
      </Button>
    );
  }
  const join = isBusy ? "Joining…" : chosen ? `Join "${chosen.name}"` : "Join";
  const create = isBusy ? "Creating…" : `Create "${name}"`;
  return (
    <Button
      type="button"
      variant="primary"
      disabled={isLoadingTeam || !state.canSubmit}
      onClick={state.submit}
    >
      <span className="truncate">{isLoadingTeam ? "Loading…" : draft.choice === "join" ? join : create}</span>
    </Button>
  );
}
