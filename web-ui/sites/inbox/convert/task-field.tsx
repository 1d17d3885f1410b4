/*
 * Edits the task's text and kind, which are both kept in the parent's form and sent back as
 * partial changes. The reading prop tells how far the thread has been turned into a task: it
 * disables the button, changes the placeholder and decides which hint appears.
 */
import type { TaskInference } from "../../../../common/mail/inbox.js";
import { counted } from "../../../kit/counted.js";
import { Field } from "../../../kit/field.js";
import { Textarea } from "../../../kit/input.js";
import { LinkButton } from "../../../kit/link-button.js";
import { Pills } from "../../../kit/pills.js";
import type { ConvertForm, ReadTask } from "./convert-form.js";

/**
 * The Record type makes the compiler demand a label here when TaskInference gets another type.
 */
const types: Record<TaskInference["type"], string> = { task: "Task", reply: "Reply", custom: "Custom" };

interface TaskFieldProps {
  form: ConvertForm;
  reading: ReadTask;
  change: (change: Partial<ConvertForm>) => void;
  onReadAgain: () => void;
}

/** Lets the user edit the instruction for the card's agent. */
export function TaskField({ form, reading, change, onReadAgain }: TaskFieldProps) {
  const { type, task } = form;
  const { isReading, messageCount, error } = reading;
  // Mentions the messages only while the text is exactly what was read from them. The first edit
  // brings the general hint, and undoing the edit restores this one. An error replaces both in the
  // field.
  const hint =
    messageCount > 0 && task === reading.task
      ? `Read from ${counted(messageCount, "message")}. Edit it if it is wrong.`
      : "This becomes the session's instruction.";
  return (
    <div className="relative flex flex-col gap-2">
      <LinkButton className="absolute top-0 right-0" disabled={isReading} onClick={onReadAgain}>
        {isReading ? "Reading the thread…" : "Re-read thread"}
      </LinkButton>
      <Field
        label="What should this card do?"
        hint={error ? <span className="text-blocked">{error}</span> : hint}
      >
        <Textarea
          rows={3}
          value={task}
          placeholder={isReading ? "Reading the thread…" : "What should the session actually do?"}
          onChange={({ target }) => change({ task: target.value })}
        />
      </Field>
      <Pills
        label="Kind"
        isLabelHidden
        options={types}
        value={type}
        onChange={(next) => change({ type: next })}
      />
    </div>
  );
}
