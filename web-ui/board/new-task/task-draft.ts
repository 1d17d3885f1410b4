import { useSyncExternalStore } from "react";
import { Listeners } from "../../kit/listeners.js";
import type { NewTaskInitialValues } from "../../shell/cards/types.js";
import { newForm, type TaskForm } from "./form-state.js";

/** What is under way for the form. */
export interface Progress {
  /** The press of "Create" or "Start Task" that is being carried out. */
  press: object | null;
  /** The agent of a card that was made here is on its way. */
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
 * A form and what was begun from it. It lies apart from the components: uploads, answers and the card itself come
 * when the dialog may have been closed, opened again or left.
 */
export class TaskDraft {
  /** The card that is being made of it: that can't be taken back. */
  sent: Promise<{ id: string }> | null = null;
  /** By its user, who may still want it back. */
  isGivenUp = false;
  /** Where uploads put their paths. */
  promptField: HTMLTextAreaElement | null = null;
  /** Ends with the last upload. They go one after another. */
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
    // The next card waits for no file of this one.
    if (!isSamePrompt) this.uploads = Promise.resolve();
    this.set({ form, progress: isSamePrompt ? progress : { ...progress, ...OF_PROMPT } });
  }

  report(change: Partial<Progress>): void {
    this.set({ form: this.form, progress: { ...this.progress, ...change } });
  }

  /** At once, when none is being carried out. */
  pressEnds(): Promise<void> {
    return new Promise((resolve) => {
      const look = () => {
        if (this.progress.press) return;
        stop();
        resolve();
      };
      const stop = this.subscribe(look);
      look();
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
