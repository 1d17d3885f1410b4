import { Button } from "../button.js";
import { confirmDialog } from "../dialog-queue.js";
import { ClashNote } from "./clash-note.js";
import { namesOf } from "./typed-fields.js";
import type { Draft } from "./use-draft.js";

export interface UnsavedMarkProps<Fields extends object> {
  draft: Pick<Draft<Fields>, "isChanged" | "startsSomething" | "clashes" | "discard" | "insist">;
  /** The fields' labels, if they differ from their names in the code. */
  labels?: { [Name in keyof Fields]?: string };
}

/**
 * Goes next to the Save button. While the form has unsaved changes, it says so and lets the user discard them. It also
 * shows what was changed elsewhere in the same fields. A form that starts something has nothing to save, so it only
 * gets a "Reset" button.
 */
export function UnsavedMark<Fields extends object>({ draft, labels = {} }: UnsavedMarkProps<Fields>) {
  if (!draft.isChanged) return null;
  if (draft.startsSomething) return <ResetButton draft={draft} />;
  const discard = async () => {
    const question = "Your unsaved changes will be lost.";
    if (await confirmDialog(question, { title: "Discard changes", confirmLabel: "Discard", danger: true }))
      draft.discard();
  };
  return (
    <>
      <span className="text-label text-warn">Unsaved changes</span>
      <Button type="button" size="sm" variant="ghost" onClick={() => void discard()}>
        Discard
      </Button>
      {namesOf(draft.clashes).map((name) => (
        <ClashNote
          key={String(name)}
          label={labels[name] ?? wordsOf(String(name))}
          stored={textOf(draft.clashes[name])}
          onKeep={() => draft.insist(name)}
          onGiveUp={() => draft.discard([name])}
        />
      ))}
    </>
  );
}

function ResetButton<Fields extends object>({ draft }: Pick<UnsavedMarkProps<Fields>, "draft">) {
  const reset = async () => {
    const question = "Everything you entered in this form will be lost.";
    if (await confirmDialog(question, { title: "Reset the form", confirmLabel: "Reset", danger: true }))
      draft.discard();
  };
  return (
    <Button type="button" size="sm" variant="ghost" onClick={() => void reset()}>
      Reset
    </Button>
  );
}

/** Turns "skipPermissions" into "Skip permissions". */
function wordsOf(name: string): string {
  const words = name.replace(/[A-Z]/g, (letter) => ` ${letter.toLowerCase()}`);
  return words.charAt(0).toUpperCase() + words.slice(1);
}

function textOf(value: unknown): string {
  if (typeof value === "boolean") return value ? "On" : "Off";
  if (Array.isArray(value)) return value.map(textOf).join("\n");
  if (typeof value !== "object" || value === null) return String(value ?? "");
  return Object.values(value).map(textOf).filter(Boolean).join(" · ");
}
