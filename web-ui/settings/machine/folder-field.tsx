import { skipToken } from "@tanstack/react-query";
import { useState } from "react";
import { Field, type FieldProps } from "../../kit/field.js";
import { useSavedText } from "../../kit/forms/saved-field.js";
import type { SavedText, SavedTextRules } from "../../kit/forms/saved-text.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Input } from "../../kit/input.js";
import { rpc } from "../../kit/rpc.js";
import { FolderChooserDialog } from "./folder-chooser-dialog.js";

export interface FolderFieldProps extends Pick<FieldProps, "label" | "isLabelHidden" | "hint"> {
  placeholder?: string;
  stored: string;
  /** Keeps what the user has typed until it is saved. Use `textOf` of a `SavedTexts` to get it. */
  text: SavedText;
  /**
   * Saves the trimmed path. Only called if the path has changed. Must not resolve before `stored` has the new value.
   */
  onSave: SavedTextRules["save"];
}

/**
 * A field for a folder on this machine. The user can type or choose it. It is saved when the field loses the focus, on
 * Enter or when it is chosen.
 */
export function FolderField(props: FolderFieldProps) {
  const { placeholder, stored, text, onSave, ...field } = props;
  const { control, error, send } = useSavedText(stored, onSave, text);
  const [isChoosing, setChoosing] = useState(false);
  const isShowingStored = control.value.trim() === stored;
  // Check the saved folder, because its path may be wrong, or the folder may have been removed since.
  const problem = rpc.project.browse.useQuery(stored ? { path: stored } : skipToken).data?.error;
  const choose = (path: string) => {
    setChoosing(false);
    control.onChange({ target: { value: path } });
    void send();
  };
  return (
    <Field {...field} error={error ?? (isShowingStored && problem)}>
      <div className="flex items-center gap-1">
        <Input
          {...control}
          placeholder={placeholder}
          spellCheck={false}
          className="font-mono"
          onKeyDown={(event) => {
            // Enter only leaves the field, which saves the path. Saving here too would send a second request.
            if (event.key === "Enter" && !event.nativeEvent.isComposing) event.currentTarget.blur();
          }}
        />
        <IconButton label="Browse for a folder" onClick={() => setChoosing(true)}>
          <Icon name="folder" />
        </IconButton>
      </div>
      {isChoosing && (
        <FolderChooserDialog
          initialPath={control.value.trim() || undefined}
          onSelect={choose}
          onClose={() => setChoosing(false)}
        />
      )}
    </Field>
  );
}
