/*
 * Lets the user choose a department's chip, ask it a question, read the answer and send a
 * correction. Choosing a tile replaces the list with that chip's dialog. The question, answer and
 * correction are kept outside of these components and read through useDepartmentTalk, so an answer
 * can arrive after the dialog has closed. A toast then offers to open a new dialog, which finds
 * the answer there. The set of open chips decides whether that toast is needed.
 */
import { useEffect, useState } from "react";
import { MAX_CHIP_QUESTION } from "../../../common/field-limits.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { Textarea } from "../../kit/input.js";
import { MarkdownBlock } from "../../kit/markdown-block.js";
import { Modal } from "../../kit/modal.js";
import { emptyListText } from "../../kit/read-failure.js";
import { cloudRead, rpc } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
import { askInDialog } from "../../shell/page-dialogs.js";
import type { WorkflowProps } from "../workflows.js";
import type { ChipSkill } from "./chip-routes.js";
import { ChipTile } from "./chip-tile.js";
import {
  askDepartment,
  type DepartmentTalk,
  sendCorrection,
  typeCorrection,
  typeQuestion,
  useDepartmentTalk,
  useIsAsking,
} from "./department-answers.js";

/** Lists the chips that answer questions from a department's knowledge. */
export function DepartmentChipsDialog({ onClose }: Pick<WorkflowProps, "onClose">) {
  const catalog = rpc.capabilities.catalog.useQuery({ family: "department" }, cloudRead);
  const [chip, choose] = useState<ChipSkill | null>(null);
  // Takes the place of the list instead of lying on top of it. Going back clears the choice, and
  // the list shows again.
  if (chip) return <DepartmentChipDialog chip={chip} onBack={() => choose(null)} onClose={onClose} />;
  const chips = catalog.data?.groups.flatMap(({ skills }) => skills) ?? [];
  // An empty list is explained by the first reason that applies: it is still loading, the answer
  // itself reports a failure, or whatever emptyListText makes of the query.
  return (
    <Modal open title="Departments" size="lg" onClose={onClose} footer={<DialogFooter onCancel={onClose} />}>
      {chips.length > 0 ? (
        <div className="grid gap-3 sm:grid-cols-2">
          {chips.map((each) => (
            <ChipTile
              key={each.id}
              label={each.label}
              description={each.description}
              onClick={() => choose(each)}
            />
          ))}
        </div>
      ) : (
        <p className="text-muted">
          {catalog.isPending
            ? "Loading your department's chips…"
            : (catalog.data?.failure ??
              emptyListText(catalog, "No department chips are open to you right now."))}
        </p>
      )}
    </Modal>
  );
}

const TOO_LONG = `At most ${MAX_CHIP_QUESTION.toLocaleString("en")} characters. Take out what it doesn't need to know.`;

/** The ids of the chips whose dialog is open. Their answers need no notice. */
const openChips = new Set<string>();
/**
 * There is one key per chip, so a dialog can withdraw its own chip's notice without touching the
 * others.
 */
const noticeOf = (id: string) => `department ${id}`;

/** Opens the chip's dialog with the answer, whatever screen the user is on. */
function openAnswer(chip: ChipSkill): void {
  // There is no list behind this dialog, so going back and closing do the same.
  void askInDialog<void>((close) => (
    <DepartmentChipDialog chip={chip} onBack={() => close()} onClose={() => close()} />
  ));
}

interface DepartmentChipDialogProps {
  chip: ChipSkill;
  onBack: () => void;
  onClose: () => void;
}

function DepartmentChipDialog({ chip, onBack, onClose }: DepartmentChipDialogProps) {
  const { id, label, description, sampleSummary } = chip;
  const talk = useDepartmentTalk(id);
  const { isAsking, isSending } = useIsAsking(id);
  // The checks and the request use the trimmed text, while the field keeps what was typed.
  // askDepartment compares the field with this trimmed text to decide whether to clear the draft.
  const question = talk.question.trim();
  // Opening the dialog makes an earlier notice needless, because the answer is now in view. The
  // cleanup marks the chip as closed, so that an answer arriving later is announced.
  useEffect(() => {
    openChips.add(id);
    withdrawToast(noticeOf(id));
    return () => void openChips.delete(id);
  }, [id]);
  const ask = async () => {
    const failure = await askDepartment(id, question);
    // Looked up only after the wait, which can take minutes. The set belongs to the module, so it
    // is still correct when the dialog that asked is gone. If the chip's dialog has been opened
    // again in the meantime, it shows the answer or the failure itself.
    if (openChips.has(id)) return;
    const actions = [{ label: "Open it", run: () => openAnswer(chip) }];
    const notice = { sticky: true, key: noticeOf(id), actions };
    if (failure === null) showToast(`"${label}" has answered.`, "success", notice);
    else showToast(failure, "error", { ...notice, about: label });
  };
  // A question of exactly the maximum length is still accepted, and spaces around it don't count.
  const isTooLong = question.length > MAX_CHIP_QUESTION;
  // Asking is also blocked while a correction is being sent. sendCorrection marks whatever answer
  // is current when it finishes, so a new answer arriving before that would be shown as corrected.
  const footer = (
    <DialogFooter onBack={onBack}>
      <Button
        type="button"
        variant="primary"
        obstacle={isTooLong ? TOO_LONG : null}
        disabled={!question || isAsking || isSending}
        onClick={() => void ask()}
      >
        {isAsking ? "Asking..." : "Ask"}
      </Button>
    </DialogFooter>
  );
  // The status element is present even when it is empty, because screen readers announce changes
  // inside a live region that already exists.
  return (
    <Modal open title={label} size="lg" onClose={onClose} footer={footer}>
      <div className="flex flex-col gap-5">
        {description && <p className="text-muted">{description}</p>}
        <Field label="Your question">
          <Textarea
            rows={3}
            placeholder={sampleSummary}
            value={talk.question}
            onChange={({ target }) => typeQuestion(id, target.value)}
          />
        </Field>
        <div role="status">
          {isAsking && <p className="text-muted">Working on it. A question can take a few minutes.</p>}
        </div>
        <Failure>{talk.failure}</Failure>
        {talk.answer && <DepartmentAnswer chipId={id} talk={talk} answer={talk.answer} isBusy={isSending} />}
      </div>
    </Modal>
  );
}

interface DepartmentAnswerProps {
  chipId: string;
  talk: DepartmentTalk;
  /**
   * Passed separately from `talk`, where it can be null, so that the component needs no check of
   * its own.
   */
  answer: NonNullable<DepartmentTalk["answer"]>;
  isBusy: boolean;
}

function DepartmentAnswer({ chipId, talk, answer, isBusy }: DepartmentAnswerProps) {
  const { answerId, dataAsOf, definitions } = answer;
  const correction = talk.correction.trim();
  const age = dataAsOf ? `Data as of ${dataAsOf}.` : "The chip did not say how current its data is.";
  // Each answer takes one correction: once it is recorded, a note replaces the field, until the
  // next answer sets `isCorrected` back to false.
  return (
    <div className="flex flex-col gap-4 border-t border-hairline pt-5">
      {/* Show the question that was answered, because the field may already contain the next one. */}
      <p className="font-semibold wrap-anywhere whitespace-pre-wrap">{talk.answered}</p>
      <MarkdownBlock text={answer.answer} />
      <p className="text-label text-faint">
        {age}
        {definitions.length > 0 && ` Definitions used: ${definitions.join(", ")}.`}
      </p>
      {talk.isCorrected ? (
        <p className="text-muted">Your correction is recorded with this answer.</p>
      ) : (
        <div className="flex flex-col gap-2">
          <Field label="Is this wrong? Say what is right">
            <Textarea
              rows={2}
              value={talk.correction}
              onChange={({ target }) => typeCorrection(chipId, target.value)}
            />
          </Field>
          <Button
            type="button"
            size="sm"
            className="self-end"
            obstacle={correction.length > MAX_CHIP_QUESTION ? TOO_LONG : null}
            disabled={!correction || isBusy}
            onClick={() => void sendCorrection(chipId, answerId, correction)}
          >
            Send correction
          </Button>
        </div>
      )}
    </div>
  );
}
