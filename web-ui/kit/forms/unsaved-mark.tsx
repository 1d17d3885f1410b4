import { Button } from "../button.js";
import { confirmDialog } from "../dialog-queue.js";
import { namesOf } from "./draft-entry.js";
import type { Draft } from "./use-draft.js";

export interface UnsavedMarkProps<Fields extends object> {
  draft: Pick<Draft<Fields>, "isChanged" | "clashes" | "discard" | "insist">;
  /** What a field is called, where that is not its name in the code. */
  labels?: { [Name in keyof Fields]?: string };
}

/**
 * Stands in the line of the Save button: that the form holds something unsaved, a way to be rid of it, and what
 * somebody else has made of the same fields.
 */
export function UnsavedMark<Fields extends object>({ draft, labels = {} }: UnsavedMarkProps<Fields>) {
  if (!draft.isChanged) return null;
  const discard = async () => {
    const question = "What you changed here and have not saved will be gone.";
    if (await confirmDialog(question, { title: "Discard changes", confirmLabel: "Discard", danger: true }))
      draft.discard();
  };
  return (
    <>
      <span className="text-label text-warn">Unsaved changes</span>
      <Button type="button" size="sm" variant="ghost" onClick={() => void discard()}>
        Discard
      </Button>
      {namesOf(draft.clashes).map((name) => {
        const label = labels[name] ?? wordsOf(String(name));
        return (
          <section
            key={String(name)}
            aria-label={`${label}, changed elsewhere`}
            className="flex basis-full flex-col items-start gap-2 rounded-card border border-warn/40 p-3 text-left"
          >
            <p className="text-label text-warn">{`${label} was changed elsewhere meanwhile. By now it says:`}</p>
            <div className="max-h-40 w-full overflow-y-auto whitespace-pre-wrap wrap-anywhere">
              {textOf(draft.clashes[name]) || <span className="text-muted">Nothing</span>}
            </div>
            <div className="flex flex-wrap gap-2">
              <Button type="button" size="sm" onClick={() => draft.insist(name)}>
                Keep mine
              </Button>
              <Button type="button" size="sm" onClick={() => draft.discard([name])}>
                Use this one
              </Button>
            </div>
          </section>
        );
      })}
    </>
  );
}

/** "skipPermissions" is "Skip permissions". */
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
