/*
 * Puts together the editable form of a loaded card. The sections take their values from `card` and
 * share the one `edits` object from `open`. Text fields go through `useCardText`, which also
 * returns an error and a clash to show, while pickers and lists hand a finished choice to
 * `edits.choose`. No section holds a copy of the whole card, so there is no common save step.
 */
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { Field } from "../../kit/field.js";
import { ClashNote } from "../../kit/forms/clash-note.js";
import { Input, Textarea } from "../../kit/input.js";
import type { CardRecord } from "../../shell/cards/card-edits.js";
import { RepoPicker } from "../../shell/cards/repo-picker.js";
import { CardAssigneesField, CardAttachments, CardDependencies } from "../card-sections.js";
import { useCardText } from "../use-card-text.js";
import type { OpenCard } from "../use-open-card.js";
import { BehaviorFields } from "./behavior-fields.js";
import { CardOrigin } from "./card-origin.js";
import { PrimaryField } from "./primary-field.js";
import { PromptField } from "./prompt-field.js";
import { ToolFields } from "./tool-fields.js";
import { WorkFields } from "./work-fields.js";

/**
 * The props that most sections of the form share. Passing `card` separately spares them a check
 * for a card that hasn't loaded.
 */
export interface CardFieldsProps {
  open: OpenCard;
  /** The loaded card. In `open`, it may still be missing. */
  card: CardRecord;
}

export function CardFields({ open, card }: CardFieldsProps) {
  const { slug, cardId, edits, project, hasFolder } = open;
  // `project` can be missing, and then the owner and assignee fields stay hidden. The comparison
  // turns that case into a plain false.
  const hasAssignees = project?.teamworkFlags.assignees === true;
  return (
    <>
      <TitleField open={open} card={card} />
      <PromptField slug={slug} edits={edits} stored={card.prompt} hasFolder={hasFolder} />
      {hasAssignees && (
        <div className="grid gap-4 @lg:grid-cols-2">
          <PrimaryField open={open} card={card} />
          <CardAssigneesField
            slug={slug}
            value={card.assignee ?? ""}
            teamworkTicketId={teamworkTaskOf(card)}
            onSave={(assignee) => {
              // Saves only a real change. A missing assignee counts as "", so leaving an empty
              // field empty sends nothing, while clearing "Sam" sends "".
              if (assignee !== (card.assignee ?? "")) edits.choose({ assignee });
            }}
          />
        </div>
      )}
      <CardDependencies slug={slug} cardId={cardId} />
      <WorkFields open={open} card={card} />
      <RepoPicker
        slug={slug}
        value={card.repos ?? []}
        prompt={card.prompt}
        baseRefs={card.repoBaseRefs ?? {}}
        onChange={(repos) => edits.choose({ repos })}
        onBaseRefsChange={(repoBaseRefs) => edits.choose({ repoBaseRefs })}
      />
      <BehaviorFields open={open} card={card} />
      <ToolFields open={open} card={card} />
      <CardOrigin card={card} />
      <CardAttachments slug={slug} cardId={cardId} fromEmail={!!card.sourceEmail} />
      <NotesField open={open} card={card} />
    </>
  );
}

/**
 * `control` carries the input's props, so typing goes to `edits` under the key "title". A clash is
 * shown below the field, next to the user's text and not instead of it.
 */
function TitleField({ open: { edits }, card }: CardFieldsProps) {
  const { error, clash, control } = useCardText<HTMLInputElement>(edits, "title", card.title);
  return (
    <>
      <Field label="Title" error={error}>
        <Input {...control} />
      </Field>
      {clash && <ClashNote label="Title" {...clash} />}
    </>
  );
}

/**
 * Works like the title field, but a card may have no notes. They are passed as "", so that the
 * text area gets a string from the start.
 */
function NotesField({ open: { edits }, card }: CardFieldsProps) {
  const { error, clash, control } = useCardText<HTMLTextAreaElement>(edits, "notes", card.notes ?? "");
  return (
    <>
      <Field label="Notes" error={error}>
        <Textarea {...control} rows={4} placeholder="Add notes about this task..." className="font-mono" />
      </Field>
      {clash && <ClashNote label="Notes" {...clash} />}
    </>
  );
}
