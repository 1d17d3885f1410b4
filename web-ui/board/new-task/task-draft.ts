import { useSyncExternalStore } from "react";
import { Listeners } from "../../kit/listeners.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import { newForm, type TaskForm } from "./form-state.js";

/** What is currently running for the form. */
export interface Progress {
  /** The press of "Create" or "Start Task" that is being processed. Null if there is none. */
  press: object | null;
  /** Whether the agent of a card from this form is being started. */
  isStarting: boolean;
  upload: { name: string; isDone: boolean } | null;
  uploadErrors: readonly string[];
  isEnhancing: boolean;
  enhanceError: string | null;
}

export interface DraftState {
  form: TaskForm;
  progress: Progress;
}

const OF_PROMPT = { upload: null, uploadErrors: [], isEnhancing: false, enhanceError: null };

/**
 * A form and everything that was started from it. It isn't part of a component, because uploads and responses may
 * arrive after the dialog was closed or opened again.
 */
export class TaskDraft {
  /** The request that creates the card. Once sent, it can't be cancelled. */
  sent: Promise<{ id: string }> | null = null;
  /** Whether the user has cancelled the task. They may still want it back. */
  isGivenUp = false;
  /** The field where uploads insert their paths. */
  promptField: HTMLTextAreaElement | null = null;
  /** Resolves after the last upload. Uploads run one after another. */
  uploads: Promise<void> = Promise.resolve();
  failedUploads = 0;
  private state: DraftState;
  private readonly listeners = new Listeners();

  constructor(initialValues?: NewTaskInitialValues) {
    this.state = { form: newForm(initialValues), progress: { press: null, isStarting: false, ...OF_PROMPT } };
  }

  get form(): TaskForm {
    return this.state.form;
  }

  get progress(): Progress {
    return this.state.progress;
  }

  change(change: Partial<TaskForm>): void {
    this.replace({ ...this.form, ...change });
  }

  replace(form: TaskForm): void {
    const { form: before, progress } = this.state;
    const isSamePrompt = form.promptCount === before.promptCount;
    // Forget the uploads, so that the next card doesn't wait for files of this one.
    if (!isSamePrompt) this.uploads = Promise.resolve();
    this.set({ form, progress: isSamePrompt ? progress : { ...progress, ...OF_PROMPT } });
  }

  report(change: Partial<Progress>): void {
    this.set({ form: this.form, progress: { ...this.progress, ...change } });
  }

  /** Waits until no press of "Create" or "Start Task" is being processed. */
  pressEnds(): Promise<void> {
    return new Promise((resolve) => {
      const check = () => {
        if (this.progress.press) return;
        stop();
        resolve();
      };
      const stop = this.subscribe(check);
      check();
    });
  }

  readonly getState = (): DraftState => this.state;

  readonly subscribe = this.listeners.add;

  private set(state: DraftState): void {
    this.state = state;
    this.listeners.tell();
  }
}

export function useDraftState(draft: TaskDraft): DraftState {
  return useSyncExternalStore(draft.subscribe, draft.getState);
}
