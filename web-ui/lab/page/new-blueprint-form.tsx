/*
 * Asks for a name and a folder and creates a blueprint from them. The name lives in the store for
 * unsent text, so it survives closing the form, while the folder starts with the one used last.
 * After a success the parent gets the new id; after a failure the message appears at the folder
 * field and the input stays.
 */
import { type FormEvent, useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { Input } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { useAction } from "../../kit/use-action.js";
import { DirPicker } from "../../shell/pickers/dir-picker.js";
import { readStored, writeStored } from "../../shell/stored.js";
import { keepUnsentText, useUnsentText } from "../../shell/unsent-text.js";

const LAST_FOLDER_KEY = "lab:lastDir";
/** Keeps the typed name while the form is closed. */
const NAME_KEY = "lab/new-blueprint";

interface NewBlueprintFormProps {
  onCreated: (id: string) => void;
  onClose: () => void;
}

export function NewBlueprintForm({ onCreated, onClose }: NewBlueprintFormProps) {
  const name = useUnsentText(NAME_KEY);
  const [folder, setFolder] = useState(() => readStored(LAST_FOLDER_KEY) ?? "");
  const [failure, setFailure] = useState<string | null>(null);
  const cache = rpc.useUtils();
  const creation = useAction(rpc.blueprint.create, {
    // The second argument is the input that was sent, so the trimmed folder is remembered and not
    // what the field holds by now. The kept name is cleared, or the next form would start with it.
    onDone: (_, { dir }) => {
      writeStored(LAST_FOLDER_KEY, dir);
      keepUnsentText(NAME_KEY, "");
      void cache.blueprint.listAll.invalidate();
    },
    onFailed: (error) => setFailure(errorSentence(error)),
  });
  // Trimmed before the check, so a name of only spaces counts as empty and Create stays disabled.
  const input = { name: name.trim(), dir: folder.trim() };
  const mayCreate = input.name !== "" && input.dir !== "" && !creation.isBusy;
  const create = (event: FormEvent) => {
    // Keeps the browser from submitting the form itself, which would load the page anew.
    event.preventDefault();
    setFailure(null);
    if (mayCreate) creation.run(input, ({ id }) => onCreated(id));
  };
  return (
    <form
      aria-label="New blueprint"
      data-help="lab#new"
      onSubmit={create}
      className="flex flex-wrap items-end gap-3 rounded-card border border-hairline bg-surface-1 p-3.5"
    >
      <div className="min-w-0 flex-1 basis-52">
        <Field label="Name">
          <Input
            autoFocus
            value={name}
            placeholder="Blueprint name"
            onChange={(event) => keepUnsentText(NAME_KEY, event.target.value)}
          />
        </Field>
      </div>
      <div className="min-w-0 flex-2 basis-72">
        <Field label="Linked folder" error={failure}>
          <DirPicker label="Linked folder" value={folder} onCommit={setFolder} onType={setFolder} />
        </Field>
      </div>
      <div className="ml-auto flex gap-2">
        <Button type="button" variant="ghost" data-way-back onClick={onClose}>
          Cancel
        </Button>
        <Button type="submit" variant="primary" disabled={!mayCreate}>
          {creation.isBusy ? "Creating…" : "Create"}
        </Button>
      </div>
    </form>
  );
}
