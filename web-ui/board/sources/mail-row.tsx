/*
 * Draws one mail as an editable card draft: whether to include it, who sent it, which project the
 * sender belongs to, and the fields for the agent's task. The row itself is held by the parent.
 * Each edit builds a changed copy and passes it to `onChange`, either by a plain spread or through
 * `withType` and `withDescription`, which may also write the prompt again. The only local state is
 * whether the full prompt is shown.
 */
import { useState } from "react";
import { MAIL_TASK_LABELS } from "../../../common/mail/mail-prompt.js";
import { Avatar } from "../../kit/avatar.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { Icon } from "../../kit/icon.js";
import { Input, Textarea } from "../../kit/input.js";
import { Pills } from "../../kit/pills.js";
import { TickBox } from "../../kit/tick-box.js";
import { avatarColorClass } from "../../shell/card-texts.js";
import { StrangerNotes } from "../../shell/mail/stranger-notes.js";
import { type MailRow as Row, senderName, titleOf, withDescription, withType } from "./mail-rows.js";

interface MailRowProps {
  /**
   * Also carries the failure of an earlier try, which colours the border and is shown below the
   * fields.
   */
  row: Row;
  /** The slug or id of the board's project. */
  slug: string;
  /**
   * Gets the complete row, not just the changed field, so the parent can replace its old row with
   * it.
   */
  onChange: (row: Row) => void;
  /** Set if the user wants to answer the mail. There are no fields for a card then. */
  reply?: { isBusy: boolean; onReply: () => void };
}

/**
 * Leaving a mail out only dims its fields. They can still be edited, and their values are kept for
 * when it is included again. The title can be edited even where `reply` takes the place of the
 * other fields.
 */
export function MailRow({ row, slug, onChange, reply }: MailRowProps) {
  // Falls back to the whole sender text if there is no name before the address, so the avatar and
  // the link have something to show unless that text is blank.
  const name = senderName(row.email.from);
  return (
    <li
      aria-label={titleOf(row)}
      className={classNames(
        "flex flex-col gap-3 rounded-card border p-3",
        row.failure ? "border-blocked/50" : "border-hairline",
      )}
    >
      <div className="flex items-center gap-3">
        <label className="flex shrink-0 cursor-pointer items-center gap-2 text-label text-muted">
          <TickBox
            checked={row.isIncluded}
            onChange={(event) => onChange({ ...row, isIncluded: event.target.checked })}
          />
          Include
        </label>
        <ExternalLink
          href={row.sourceEmail.gmailUrl}
          title={`${row.email.from} — open in Gmail`}
          className="ml-auto flex min-w-0 items-center gap-2 rounded-control text-muted hover:text-ink"
        >
          <Avatar name={name} fallbackClassName={avatarColorClass(name)} />
          <span className="truncate">{name}</span>
        </ExternalLink>
      </div>
      <SenderProject row={row} slug={slug} />
      <div className={classNames("flex flex-col gap-3", !row.isIncluded && "opacity-50")}>
        <div className="flex flex-wrap items-center gap-2">
          <Input
            value={row.title}
            placeholder="Card title"
            aria-label="Card title"
            onChange={(event) => onChange({ ...row, title: event.target.value })}
            className="w-auto! flex-1 basis-64"
          />
          {reply && (
            <Button type="button" disabled={reply.isBusy} onClick={reply.onReply}>
              <Icon name="email" />
              Respond to Email
            </Button>
          )}
        </div>
        {!reply && <CardFields row={row} onChange={onChange} />}
      </div>
      <Failure>{row.failure}</Failure>
    </li>
  );
}

/**
 * Shows which project the sender belongs to, and warns if it isn't the board's. The card's agent knows the board's
 * project, and might tell the sender about it.
 */
function SenderProject({ row, slug }: { row: Row; slug: string }) {
  const { project, email } = row;
  // Must come before the lines below, which read the project's id, slug and name.
  if (!project)
    return (
      <Badge tone="warn" className="self-start">
        Needs project
      </Badge>
    );
  // `slug` may hold either form, so both are compared. For a project with id "p1" and slug "shop",
  // a board opened as "p1" or as "shop" counts as the same project.
  const isHere = [project.id, project.slug].includes(slug);
  // The notes are only asked for when the project is the board's own; otherwise the warning takes
  // their place. They are about the address that an answer goes to, which is the sender's unless
  // the mail names another.
  return (
    <div className="flex flex-wrap items-center gap-2 text-label text-warn">
      <Badge tone={isHere ? "accent" : "warn"}>{project.name}</Badge>
      {isHere ? (
        <StrangerNotes to={email.answerTo ?? email.from} projects={[project.id]} />
      ) : (
        "This mail belongs to a different project."
      )}
    </div>
  );
}

/** The fields for what the agent should do. */
function CardFields({ row, onChange }: Pick<MailRowProps, "row" | "onChange">) {
  // Closing the prompt loses nothing, because its text is in the row. Typing in it sets
  // `isPromptEdited`, and from then on `withDescription` changes the description but leaves the
  // prompt alone. Choosing a type clears that mark and writes the prompt again, which replaces
  // what the user typed.
  const [isPromptShown, setPromptShown] = useState(false);
  return (
    <>
      <Pills
        label="Type:"
        options={MAIL_TASK_LABELS}
        value={row.actionType}
        onChange={(actionType) => onChange(withType(row, actionType))}
      />
      <Field label="What Claude should do">
        <Textarea
          rows={2}
          value={row.actionDescription}
          placeholder="One-sentence instruction for Claude…"
          onChange={(event) => onChange(withDescription(row, event.target.value))}
          className="min-h-14!"
        />
      </Field>
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1">
        <Button
          type="button"
          variant="ghost"
          size="sm"
          aria-expanded={isPromptShown}
          onClick={() => setPromptShown(!isPromptShown)}
          className="-ml-2.5"
        >
          <Icon name={isPromptShown ? "chevron-down" : "chevron-right"} />
          {isPromptShown ? "Hide full prompt" : "Show full prompt"}
        </Button>
        {isPromptShown && row.isPromptEdited && (
          <span className="text-label text-faint">
            (manually edited — description changes no longer rewrite the body)
          </span>
        )}
      </div>
      {isPromptShown && (
        <Textarea
          rows={6}
          value={row.prompt}
          placeholder="Card prompt"
          aria-label="Card prompt"
          onChange={(event) => onChange({ ...row, prompt: event.target.value, isPromptEdited: true })}
          className="font-mono text-label"
        />
      )}
    </>
  );
}
