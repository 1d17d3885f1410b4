import { isObject } from "../../../common/json.js";
import { keepOverReload } from "../../kit/forms/over-reload.js";
import type { CardPlace } from "./card-input.js";
import { isTyped, newForm, type TaskForm } from "./form-state.js";

interface KeptTask {
  place: CardPlace;
  form: TaskForm;
}

/** What gives the tasks that are being written, and those that the user can still have back. */
const readers = new Set<() => KeptTask | null>();

/** What the page before this one left, until the project's board shows. */
let left: KeptTask[] = [];
// The name has to be another one once the form has another shape.
const { tasks } = keepOverReload("plenara:newTasks", () => ({
  tasks: [...left, ...[...readers].flatMap((read) => read() ?? [])].map(withoutFiles),
}));
if (Array.isArray(tasks)) left = tasks.flatMap((task) => readTask(task) ?? []);

/** Keeps a task over a reload for as long as `isWanted` says so. Returns what ends it. */
export function keepTask(
  place: CardPlace,
  draft: { readonly form: TaskForm },
  isWanted: () => boolean = () => true,
): () => void {
  const read = () => (isTyped(draft.form) && isWanted() ? { place, form: draft.form } : null);
  readers.add(read);
  return () => void readers.delete(read);
}

export function hasLeftTasks(slug: string): boolean {
  return left.some(({ place }) => place.slug === slug);
}

export function takeLeftTasks(slug: string): KeptTask[] {
  const taken = left.filter(({ place }) => place.slug === slug);
  left = left.filter((task) => !taken.includes(task));
  return taken;
}

/** A file itself is gone with its page. It lies on the server, and its path stands in the prompt. */
function withoutFiles({ place, form }: KeptTask): KeptTask {
  return { place, form: { ...form, attachments: [] } };
}

function readTask(task: unknown): KeptTask | null {
  const { place, form } = Object(task);
  const { slug, columnId } = Object(place);
  if (typeof slug !== "string" || typeof columnId !== "string" || !isObject(form)) return null;
  return { place: { slug, columnId }, form: { ...newForm(), ...form } };
}
