import { useEffect, useRef } from "react";
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { Icon } from "../../kit/icon.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { Switch } from "../../kit/switch.js";
import { BROWSE_ONLY, isBrowseOnly } from "../../shell/cards/browse-only.js";
import { useStrayDropGuard } from "../../shell/cards/use-file-drop.js";
import { onSendKey } from "../../shell/send-text.js";
import { isEditableTarget } from "../../shell/shortcuts.js";
import { BehaviorSwitches } from "./behavior-switches.js";
import { type CardDestination, explainMissing, explainMissingRepo } from "./card-input.js";
import { MarrowbyTicketPicker } from "./marrowby-ticket-picker.js";
import { PromptField } from "./prompt-field.js";
import { resolveForm } from "./resolve-form.js";
import { RunFields } from "./run-fields.js";
import { submitTask } from "./submit-task.js";
import { type TaskDraft, useDraftState } from "./task-draft.js";
import { TaskSections } from "./task-sections.js";
import { TeamworkFields } from "./teamwork-fields.js";
import { TemplateSelect } from "./template-select.js";
import { applyTemplate } from "./templates.js";
import { useTaskData } from "./use-task-data.js";

interface TaskModalProps {
  draft: TaskDraft;
  destination: CardDestination;
  isMultiRepo: boolean;
  /** Called once the card exists, unless the user wants to keep the form open. */
  onClose: () => void;
  onCancel: () => void;
}

export function TaskModal({ draft, destination, isMultiRepo, onClose, onCancel }: TaskModalProps) {
  const { slug, columnId } = destination;
  const { form, progress } = useDraftState(draft);
  const data = useTaskData(slug, form.agent);
  const resolved = resolveForm(form, data.answers);
  const missing = explainMissing(form, resolved, data.models.list);
  const isCreating = progress.press !== null;
  const missingRepo = explainMissingRepo(form, resolved, isMultiRepo);
  // Somebody without the files writes tasks for others, so creating the card is their main action.
  const isForOthers = isBrowseOnly(data.project);
  const mayStart = !missing && !isCreating && !progress.isStarting;
  const title = useRef<HTMLInputElement>(null);
  const firstRepo = useRef<HTMLButtonElement>(null);
  const submit = (isStart: boolean) => void submitTask(draft, { destination, isStart, onClose });
  const startWithKey = onSendKey((event) => {
    if (event.repeat || !isEditableTarget(event.target)) return;
    // Lead the user to what is missing. Otherwise the key would seem to be broken.
    if (!form.title.trim()) title.current?.focus();
    else if (!mayStart) return;
    else if (missingRepo) firstRepo.current?.focus();
    else submit(!isForOthers);
  });
  useStrayDropGuard();
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs after each added card, so that the user can type the next one.
  useEffect(() => title.current?.focus(), [form.promptCount]);

  return (
    <Modal
      open
      size="xl"
      title="New Task"
      onClose={onCancel}
      footer={
        <div className="flex flex-1 flex-wrap items-center justify-end gap-2">
          <span className="mr-auto">
            <Switch
              checked={form.isKeptOpen}
              label="Keep open after create"
              help="Stops the modal from closing after Create, so you can rapid-add more cards without reopening the dialog."
              onChange={(isKeptOpen) => draft.change({ isKeptOpen })}
            />
          </span>
          <Button type="button" variant="ghost" onClick={onCancel}>
            Cancel
          </Button>
          <Button
            type="button"
            variant={isForOthers ? "primary" : "secondary"}
            obstacle={missing}
            disabled={isCreating}
            onClick={() => submit(false)}
          >
            {isCreating ? "Creating..." : "Create"}
          </Button>
          <Button
            type="button"
            variant={isForOthers ? "secondary" : "primary"}
            obstacle={isForOthers ? BROWSE_ONLY : (missing ?? missingRepo)}
            disabled={isCreating || progress.isStarting}
            onClick={() => submit(true)}
          >
            {progress.isStarting ? "Starting..." : "Start Task"}
          </Button>
        </div>
      }
    >
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the key belongs to the fields inside. */}
      <div className="flex flex-col gap-5" onKeyDown={startWithKey}>
        <div className="flex flex-wrap items-center justify-between gap-x-6 gap-y-2">
          <p className="flex items-center gap-2 text-muted">
            <Icon name="arrow-right" />
            {columnName(columnId)}
          </p>
          <TemplateSelect
            templates={data.templates}
            onChoose={(template) =>
              draft.replace(applyTemplate(draft.form, template, data.project, data.answers.skills))
            }
          />
        </div>
        <Failure>{data.failure}</Failure>
        <Field label="Title">
          <Input
            ref={title}
            autoFocus
            value={form.title}
            placeholder="What do you want claude to do?"
            onChange={(event) => draft.change({ title: event.target.value })}
          />
        </Field>
        <PromptField draft={draft} slug={slug} isBrowseOnly={isForOthers} />
        <RunFields
          draft={draft}
          slug={slug}
          data={data}
          resolved={resolved}
          isMultiRepo={isMultiRepo}
          firstRepo={firstRepo}
        />
        <BehaviorSwitches
          agent={resolved.agent}
          value={resolved.options}
          onChange={(change) => draft.change({ options: { ...form.options, ...change } })}
        />
        <TaskSections draft={draft} slug={slug} data={data} resolved={resolved} />
        <TeamworkFields draft={draft} data={data} />
        <MarrowbyTicketPicker
          slug={slug}
          value={form.marrowbyTicket}
          onChange={(marrowbyTicket) => {
            const title = marrowbyTicket.kind === "existing" ? marrowbyTicket.title : "";
            draft.change({ marrowbyTicket, ...(title && !form.title.trim() && { title }) });
          }}
        />
      </div>
    </Modal>
  );
}

/** Turns "in-progress" into "In Progress". */
function columnName(columnId: string): string {
  return columnId
    .split("-")
    .map((word) => word.charAt(0).toUpperCase() + word.slice(1))
    .join(" ");
}
