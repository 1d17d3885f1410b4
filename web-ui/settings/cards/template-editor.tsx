/*
 * Shows one template in a dialog, to create, edit or just read it. The values live in a draft that
 * `OpenDialog` owns; the editor below it is controlled, and its parts report partial changes that
 * go straight into the draft. Saving checks the draft, hands the converted template to `onSave`
 * and closes the dialog once that succeeds. Leaving in another way first asks the draft scope,
 * which can keep the dialog open.
 */
import { type ReactNode, useId, useState } from "react";
import type { TaskTemplate } from "../../../common/task-template.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { Field } from "../../kit/field.js";
import { CardDefaultsFields } from "../../kit/forms/card-defaults-fields.js";
import { DraftKind, type DraftScope } from "../../kit/forms/drafts.js";
import { OwnDrafts } from "../../kit/forms/own-drafts.js";
import { SkillsPicker } from "../../kit/forms/skills-picker.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { toggled } from "../../kit/toggled.js";
import { ReadState } from "../../shell/read-state.js";
import { draftOf, type TemplateDraft, type TemplateInput, templateInput } from "./template-draft.js";

/**
 * Five minutes, or 300,000 ms. Opening the editor again within this time shows the cached skills
 * without a new request.
 */
const SKILLS_FRESH_MS = 5 * 60 * 1000;

const templateDrafts = new DraftKind<TemplateDraft>("template");

interface TemplateDialogProps {
  title: string;
  /** Whether the template belongs to the user or the team. */
  scope: "personal" | "team";
  /** The template to edit. Null for a new one. */
  template: TaskTemplate | null;
  isReadOnly?: boolean;
  isSaving: boolean;
  /**
   * Must reject if saving fails, because the dialog closes as soon as the promise resolves. It
   * must also tell the user about the failure, since the dialog shows no message of its own.
   */
  onSave: (input: TemplateInput, began: TemplateDraft) => Promise<unknown>;
  onClose: () => void;
}

/**
 * The content is a component of its own because it needs the draft scope, which `OwnDrafts`
 * provides to its child function.
 */
export function TemplateDialog(props: TemplateDialogProps) {
  return <OwnDrafts>{(drafts) => <OpenDialog {...props} drafts={drafts} />}</OwnDrafts>;
}

function OpenDialog(props: TemplateDialogProps & { drafts: DraftScope }) {
  const { title, template, isReadOnly = false, isSaving, onSave, onClose, scope } = props;
  // The key keeps drafts of both scopes apart, and new templates from existing ones: a new team
  // template has "team:new", a personal one with the id "a" has "personal:a".
  const draft = useDraft(templateDrafts, `${scope}:${template?.id ?? "new"}`, draftOf(template));
  // Used by Cancel and by the modal's own way of closing. The Close button of a read-only dialog
  // skips the question, as nothing can have been edited there.
  const leave = async () => {
    if (await props.drafts.confirmLeave()) onClose();
  };
  const save = async () => {
    // Checked before the draft's save starts, so that a blank name or prompt gives a message and
    // the dialog stays open with what was typed.
    if (!templateInput(draft.value)) {
      showToast("Name and prompt are required", "error");
      return;
    }
    // Turns the outcome into a boolean, so a rejected save ends here and `save` can be called with
    // `void`. After a failure, the dialog stays open and the draft can be saved again.
    const isSaved = await draft
      .save(async (_changes, _from, { value, began }) => {
        // Converts the value that the draft passes in, not the one from the check above. A name of
        // " QA " is sent as "QA", whereas the prompt goes out as typed. `began` is passed on
        // unconverted, for the caller to compare.
        const input = templateInput(value);
        if (input) await onSave(input, began);
      })
      .then(
        () => true,
        () => false,
      );
    if (isSaved) onClose();
  };
  return (
    <Modal
      open
      size="lg"
      title={title}
      isBusy={isSaving}
      onClose={() => void leave()}
      footer={
        isReadOnly ? (
          <Button type="button" onClick={onClose}>
            Close
          </Button>
        ) : (
          <>
            <UnsavedMark draft={draft} />
            <Button type="button" variant="ghost" disabled={isSaving} onClick={() => void leave()}>
              Cancel
            </Button>
            <Button type="button" variant="primary" disabled={isSaving} onClick={() => void save()}>
              {isSaving ? "Saving…" : "Save"}
            </Button>
          </>
        )
      }
    >
      <TemplateEditor draft={draft.value} isReadOnly={isReadOnly} onChange={draft.change} />
    </Modal>
  );
}

interface TemplateEditorProps {
  draft: TemplateDraft;
  isReadOnly: boolean;
  /**
   * Takes just the fields that changed, so a control needn't know about the rest of the draft.
   */
  onChange: (change: Partial<TemplateDraft>) => void;
}

/**
 * The draft extends the complete card defaults, so it can be passed to `CardDefaultsFields` whole,
 * and the changes from there fit `onChange` as they are.
 */
function TemplateEditor({ draft, isReadOnly, onChange }: TemplateEditorProps) {
  const { name, group, prompt, skills } = draft;
  return (
    <div className="flex flex-col gap-5">
      <div className="grid gap-4 sm:grid-cols-2">
        <Field label="Name">
          <Input
            value={name}
            disabled={isReadOnly}
            placeholder="e.g. Quick QA Pass"
            onChange={({ target }) => onChange({ name: target.value })}
          />
        </Field>
        <Field
          label="Group"
          hint="Optional. Templates sharing a group render together under one heading in New Task."
        >
          <Input
            value={group}
            disabled={isReadOnly}
            placeholder="e.g. Development"
            onChange={({ target }) => onChange({ group: target.value })}
          />
        </Field>
      </div>
      <Field label="Prompt">
        <Textarea
          rows={6}
          value={prompt}
          disabled={isReadOnly}
          placeholder="Do a quick QA pass on the recent changes. Check for bugs, missing error handling, and code quality issues."
          onChange={({ target }) => onChange({ prompt: target.value })}
        />
      </Field>
      <EditorPart title="Options" hint="New Task takes these instead of your card defaults.">
        <CardDefaultsFields value={draft} disabled={isReadOnly} onChange={onChange} />
      </EditorPart>
      <EditorPart title="Skills">
        <TemplateSkills
          skills={skills}
          isReadOnly={isReadOnly}
          onChange={(next) => onChange({ skills: next })}
        />
      </EditorPart>
    </div>
  );
}

function EditorPart({ title, hint, children }: { title: string; hint?: string; children: ReactNode }) {
  // Links the section to its heading for screen readers. The id is generated because the editor
  // renders this component more than once.
  const id = useId();
  return (
    <section aria-labelledby={id}>
      <div className="mb-3">
        <h3 id={id} className="font-semibold">
          {title}
        </h3>
        {hint && <p className="text-label text-faint">{hint}</p>}
      </div>
      {children}
    </section>
  );
}

interface TemplateSkillsProps {
  skills: string[];
  isReadOnly: boolean;
  onChange: (skills: string[]) => void;
}

function TemplateSkills({ skills, isReadOnly, onChange }: TemplateSkillsProps) {
  // The search text is kept outside the draft, so typing here doesn't count as a change of the
  // template.
  const [search, setSearch] = useState("");
  // An empty slug returns the skills that are available in all projects.
  const available = rpc.board.listAvailableSkills.useQuery({ slug: "" }, { staleTime: SKILLS_FRESH_MS });
  // `inert` keeps the entire picker, its search included, from being clicked or focused, since no
  // `disabled` is passed to it. The opacity makes this visible.
  return (
    <div inert={isReadOnly} className={classNames(isReadOnly && "opacity-50")}>
      <ReadState query={available} waiting="Loading skills...">
        {(list) => (
          <SkillsPicker
            skills={list}
            search={search}
            onSearchChange={setSearch}
            isSelected={(id) => skills.includes(id)}
            toggle={(id) => onChange(toggled(skills, id))}
          />
        )}
      </ReadState>
    </div>
  );
}
