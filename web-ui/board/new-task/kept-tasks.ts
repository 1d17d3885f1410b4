import { isObject } from "../../../common/json.js";
import { UnsavedStorage } from "../../kit/forms/unsaved-storage.js";
import type { CardDestination } from "./card-input.js";
import { isTyped, newForm, type TaskForm } from "./form-state.js";

interface KeptTask {
  place: CardDestination;
  form: TaskForm;
  /**
   * Whether the user has cancelled the task. Otherwise it was only interrupted, for example because the page closed.
   */
  isGivenUp: boolean;
}

/**
 * One function for each task that the user is writing or can still restore. It returns the task, or null if there is
 * nothing to keep.
 */
const readers = new Set<() => KeptTask | null>();

// If the form's fields change their shape, change the name "new tasks" as well, because these tasks are also restored
// after an update.
const drawer = new UnsavedStorage("new tasks", () =>
  [...readers].flatMap((read) => {
    const task = read();
    return task ? [{ name: nameOf(task.place.slug), value: withoutFiles(task) }] : [];
  }),
);

const nameOf = (slug: string) => `${slug}/`;

/**
 * Keeps a task for as long as `isWanted` returns true, so that the user can restore it after the app's page was closed
 * or reloaded. Returns the function that stops this.
 */
export function keepTask(
  destination: CardDestination,
  draft: { readonly form: TaskForm; readonly isGivenUp: boolean },
  isWanted: () => boolean = () => true,
): () => void {
  const read = () => {
    const { form, isGivenUp } = draft;
    return isTyped(form) && isWanted() ? { place: destination, form, isGivenUp } : null;
  };
  readers.add(read);
  return () => void readers.delete(read);
}

export function hasUnsavedTasks(slug: string): boolean {
  return drawer.look(nameOf(slug)).length > 0;
}

export function takeUnsavedTasks(slug: string): KeptTask[] {
  return drawer.takeAll(nameOf(slug)).flatMap((task) => readTask(task) ?? []);
}

/**
 * Removes the attached files, because they can't be kept. The server has stored them, and their paths are in the
 * prompt.
 */
function withoutFiles(task: KeptTask): KeptTask {
  return { ...task, form: { ...task.form, attachments: [] } };
}

function readTask(task: unknown): KeptTask | null {
  const { place, form, isGivenUp } = Object(task);
  const { slug, columnId } = Object(place);
  if (typeof slug !== "string" || typeof columnId !== "string" || !isObject(form)) return null;
  return { place: { slug, columnId }, form: { ...newForm(), ...form }, isGivenUp: isGivenUp === true };
}
