/*
 * Shows the form that has a long text split into cards, and hands the finished input to its
 * caller. The content lives in a draft per project, so each edit goes through `change`, and
 * `discard` ends the draft once the input is handed over. Settings that the user hasn't touched
 * are filled in from the project, the configuration and the available skills while rendering,
 * without being written to the draft. A form with tasks from an earlier run lists them and creates
 * their cards instead of analyzing the text.
 */
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Input } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { Notice } from "../../shell/cards/notice.js";
import { usualBase } from "../../shell/cards/usual-base.js";
import { type BuildTasksInput, useBuildTasksDraft } from "../build-tasks.js";
import { buildTasksInput, END_UNKNOWN } from "./build-tasks-form.js";
import { TaskDefaultsBox } from "./task-defaults-box.js";
import { TranscriptField } from "./transcript-field.js";
import { SKILLS_FRESH_MS, usualSkills } from "./usual-skills.js";

export interface BuildTasksDialogProps {
  slug: string;
  /**
   * Called on cancel and also right after `onSubmit`, so the caller needn't close the dialog
   * itself.
   */
  onClose: () => void;
  onSubmit: (input: BuildTasksInput) => void;
}

/** Turns a long text into several cards. */
export function BuildTasksDialog({ slug, onClose, onSubmit }: BuildTasksDialogProps) {
  const draft = useBuildTasksDraft(slug);
  const { value: form, change } = draft;

  const branches = rpc.project.branches.useQuery({ slug }).data;
  const project = rpc.project.get.useQuery({ slug }).data;
  const config = rpc.config.get.useQuery().data;
  const usual = usualBase(project?.cardDefaults, config?.cardDefaults, branches);
  const skills = rpc.board.listAvailableSkills.useQuery({ slug }, { staleTime: SKILLS_FRESH_MS }).data;
  // The settings as shown and sent. An empty `baseRef` means no choice, hence `||`, whereas an
  // empty skill list is a choice, hence `??`: null becomes the usual skills, but [] stays [].
  // Edits are merged into `form.defaults` and not into this object, so untouched settings keep
  // following the project.
  const defaults = {
    ...form.defaults,
    baseRef: form.defaults.baseRef || usual,
    skills: form.defaults.skills ?? usualSkills(skills),
  };
  return (
    <Modal
      open
      size="lg"
      title="Build Tasks"
      onClose={onClose}
      footer={
        <>
          <UnsavedMark draft={draft} />
          <Button type="button" variant="ghost" onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={!form.transcript.trim()}
            onClick={() => {
              // Sends the filled-in defaults, so the server gets the base and skills that the user
              // saw. The form's `tasks` go along; editing the transcript has removed them, because
              // they belong to the old text.
              onSubmit(buildTasksInput({ ...form, defaults }));
              draft.discard();
              onClose();
            }}
          >
            {form.tasks ? "Create missing tasks" : "Analyze & Create Tasks"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-5">
        {form.isEndUnknown && <Notice>{END_UNKNOWN}</Notice>}
        <p className="text-muted">
          Paste any long form information for claude to process and build into individual tasks. Examples
          include meeting transcripts, list of personal notes, or a specification list for a new feature.
        </p>
        <Field
          label="Description"
          hint="Helps claude understand the meeting type and disambiguate who's who. Skip if the transcript is self-explanatory."
        >
          <Input
            value={form.context}
            placeholder="e.g. Daily standup, Q2 planning, client demo debrief"
            onChange={(event) => change({ context: event.target.value })}
          />
        </Field>
        <TranscriptField
          value={form.transcript}
          onChange={(transcript) => change({ transcript, tasks: undefined })}
        />
        {form.tasks && (
          <div role="status">
            <p>
              These tasks of the last run have no card yet. They were found before, so the text isn't read
              again.
            </p>
            <ul className="mt-1 list-disc pl-5 text-muted">
              {form.tasks.map(({ title }) => (
                <li key={title}>{title}</li>
              ))}
            </ul>
          </div>
        )}
        <TaskDefaultsBox
          slug={slug}
          value={defaults}
          prompt={form.transcript}
          onChange={(part) => change({ defaults: { ...form.defaults, ...part } })}
        />
      </div>
    </Modal>
  );
}
