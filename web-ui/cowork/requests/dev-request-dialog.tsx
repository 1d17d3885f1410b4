/*
 * Shows a modal form that collects a request for the developers of a cloud-synced project and
 * sends it to the server. The field values live in a draft from `useDraft`: inputs read them from
 * `value` and write back a partial object through `change`. On each render the first blank field
 * listed in `needed` supplies the obstacle text for the send button. Sending hands the draft, the
 * mutation and the message texts to `useFormStart`, which also provides the ref for the form's
 * element and the flag that disables the button.
 */
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { useMyCloudName } from "../../shell/cloud-user.js";
import { useFormStart } from "../start-work.js";
import type { WorkflowProps } from "../workflows.js";

interface RequestFields {
  targetProjectId: string;
  title: string;
  description: string;
  neededBy: string;
  requesterName: string;
  createTeamworkTask: boolean;
}

const drafts = new DraftKind<RequestFields>("dev-request", { startsSomething: true });

/** The fields that can't stay empty, in the form's order, each with what the user has to do. */
const needed = [
  ["targetProjectId", "Join one of your team's projects first."],
  ["title", "Give the request a title."],
  ["description", "Say what you need."],
  ["neededBy", "Choose the day by which you need it."],
  ["requesterName", "Enter your name."],
] as const;

/** Sends a request to the developers of a shared project. It becomes a card on their board. */
export function DevRequestDialog({ onClose }: Pick<WorkflowProps, "onClose">) {
  // Until the query has data this list is empty, so the select has no options and the default
  // `targetProjectId` below is "". Projects that aren't synced to the cloud are never offered.
  const projects = (rpc.project.list.useQuery().data ?? []).filter(({ cloudSynced }) => cloudSynced);
  const draft = useDraft(drafts, "new", {
    targetProjectId: projects[0]?.id ?? "",
    title: "",
    description: "",
    neededBy: "",
    requesterName: useMyCloudName(),
    createTeamworkTask: true,
  });
  const { value, change } = draft;
  // Takes the message of the first blank field. With a project chosen, a title of two spaces and
  // no description, `find` stops at the title pair, and the obstacle is "Give the request a
  // title." With nothing blank, `find` returns undefined, the empty array keeps the destructuring
  // from throwing, and the obstacle is null. The checkbox value can't join `needed`, because a
  // boolean has no `trim`.
  const [, obstacle = null] = needed.find(([name]) => !value[name].trim()) ?? [];
  const { element, isStarting, start } = useFormStart("dev request", onClose);
  const send = () =>
    start({
      form: draft,
      // Sends the values as typed. Trimming happens only in the check for blank fields, so spaces
      // around a title reach the server.
      begin: () => server.coworker.createDevRequest.mutate(value, longCall),
      startedText: "Request sent. Recent Work shows its progress.",
      failureText: "Couldn't send the request",
    });
  const footer = (
    <DialogFooter onCancel={onClose}>
      <UnsavedMark draft={draft} />
      <Button
        type="button"
        variant="primary"
        disabled={isStarting}
        obstacle={obstacle}
        onClick={() => void send()}
      >
        {isStarting ? "Sending..." : "Send request"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title="Ask the developers" size="lg" onClose={onClose} footer={footer}>
      <div ref={element} className="flex flex-col gap-4">
        <Field label="Project">
          <Select
            value={value.targetProjectId}
            onChange={({ target }) => change({ targetProjectId: target.value })}
          >
            {optionsOf(projects.map(({ id, name }) => ({ value: id, label: name })))}
          </Select>
        </Field>
        <Field label="Title">
          <Input value={value.title} onChange={({ target }) => change({ title: target.value })} />
        </Field>
        <Field label="What do you need?">
          <Textarea
            rows={6}
            value={value.description}
            onChange={({ target }) => change({ description: target.value })}
          />
        </Field>
        <Field label="Needed by">
          <Input
            type="date"
            value={value.neededBy}
            onChange={({ target }) => change({ neededBy: target.value })}
          />
        </Field>
        <Field label="Your name">
          <Input
            value={value.requesterName}
            onChange={({ target }) => change({ requesterName: target.value })}
          />
        </Field>
        <Checkbox
          checked={value.createTeamworkTask}
          onChange={(isChecked) => change({ createTeamworkTask: isChecked })}
        >
          Announce it in Teamwork, where the project does that
        </Checkbox>
      </div>
    </Modal>
  );
}
