/*
 * Renders the prompt's text field with its tools and attachments. The text lives in the shared
 * `TaskDraft`, not in this component: typing, reverting and resizing go through `draft.change`,
 * and `useDraftState` supplies the form and progress to show. Files that are dropped, pasted or
 * chosen in the attachment zone take one path through `attachFiles`, which uploads them and writes
 * their paths into the prompt.
 */
import { useId } from "react";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { Textarea } from "../../kit/input.js";
import { EnhanceFailure, FileDropCover, PromptTools } from "../../shell/cards/prompt-tools.js";
import { useFileDrop } from "../../shell/cards/use-file-drop.js";
import { commandKey } from "../../shell/machine-texts.js";
import { pastedFile } from "../../shell/terminal/pasted-files.js";
import { AttachmentZone } from "./attachment-zone.js";
import { enhancePrompt } from "./enhance-prompt.js";
import { attachFiles } from "./prompt-files.js";
import { type TaskDraft, useDraftState } from "./task-draft.js";
import { revertForm } from "./templates.js";

interface PromptFieldProps {
  draft: TaskDraft;
  slug: string;
  /** Whether the project's files aren't on this computer. The card is then created for others. */
  isBrowseOnly: boolean;
}

export function PromptField({ draft, slug, isBrowseOnly }: PromptFieldProps) {
  // Ties the label to the field, and stays unique if several prompt fields are on the page.
  const id = useId();
  const { form, progress } = useDraftState(draft);
  const { prompt, isPromptExpanded } = form;
  // The change that "Revert" applies. Without one, `onRevert` is undefined.
  const reverted = revertForm(form);
  const attach = (files: readonly File[]) => attachFiles(draft, slug, files);
  const drop = useFileDrop(attach);
  const sizeLabel = isPromptExpanded ? "Collapse prompt" : "Expand prompt";

  return (
    <div className="flex flex-col gap-1.5">
      <div className="flex min-h-7 flex-wrap items-center gap-x-3 gap-y-1">
        <label htmlFor={id} className="text-label font-medium text-muted">
          Prompt
        </label>
        <span className="text-label text-faint">
          {`${commandKey()} + Enter to ${isBrowseOnly ? "create" : "start"}`}
        </span>
        <PromptTools
          isEnhancing={progress.isEnhancing}
          canEnhance={prompt.trim() !== ""}
          enhanceNote="You review before saving."
          onEnhance={() => void enhancePrompt(draft, slug)}
          onRevert={reverted ? () => draft.change(reverted) : undefined}
        />
      </div>
      {progress.enhanceError && <EnhanceFailure message={progress.enhanceError} />}
      <div {...drop.handlers} className="relative">
        <Textarea
          ref={(field) => {
            // `attachFile` inserts an uploaded path at the cursor of this field. React sets the
            // ref to null when the field is removed, and a path that arrives later is then
            // appended to the end of the prompt.
            draft.promptField = field;
          }}
          id={id}
          rows={isPromptExpanded ? 16 : 4}
          value={prompt}
          placeholder="Describe the task in detail. What files to touch, what behavior to change, what constraints to respect, edge cases to consider..."
          onChange={(event) => draft.change({ prompt: event.target.value })}
          onPaste={(event) => {
            const file = pastedFile(event.clipboardData);
            // Without a file, the browser's own paste goes ahead and the text arrives through
            // `onChange`.
            if (!file) return;
            // Stops the browser from also pasting the clipboard's content, since the upload
            // inserts the file's path itself.
            event.preventDefault();
            attach([file]);
          }}
          className="block pr-10! font-mono"
        />
        <IconButton
          label={sizeLabel}
          onClick={() => draft.change({ isPromptExpanded: !isPromptExpanded })}
          className="absolute! top-0.5 right-0.5"
        >
          <Icon name={isPromptExpanded ? "angles-up" : "angles-down"} />
        </IconButton>
        {drop.isOver && <FileDropCover />}
      </div>
      <AttachmentZone draft={draft} isBrowseOnly={isBrowseOnly} onFiles={attach} />
    </div>
  );
}
