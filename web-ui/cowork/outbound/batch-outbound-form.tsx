/*
 * Renders the dialog that collects the answers for a batch of prospects, shows the server's plan
 * for them and starts the creation of the cards. The draft from `useBatch` holds all answers: the
 * fields write to it through `batch.change`, and each render reads it again. From there the
 * project id goes to `useBatchBoard` and the other answers go to `useBatchPlan`. The plan and the
 * board together decide the label and whether the button can be pressed.
 */
import { type ReactNode, useRef } from "react";
import { counted } from "../../../common/counted.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Field } from "../../kit/field.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { emptyListText } from "../../kit/read-failure.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import type { ChipScreenProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { BatchPlanPanel } from "./batch-plan-panel.js";
import {
  type BatchAnswers,
  type BatchBoard,
  createBatch,
  useBatch,
  useBatchBoard,
  useBatchPlan,
  useProjects,
} from "./batch-state.js";

/**
 * `runOnceAtATime` and `useIsUnderWay` must get the same name. With different names, the button
 * wouldn't notice a creation that is under way.
 */
const START = "outbound batch";
/**
 * The plan is requested without the project id, so the server can't ask this question. The form
 * adds it to the panel itself.
 */
const BOARD_QUESTION = "Which board do the cards go to?";

/** Creates a card for each prospect in a list, with everything that its agent needs to know. */
export function BatchOutboundForm({ onBack, onClose }: ChipScreenProps) {
  const batch = useBatch();
  // Separates the board from the answers that the plan depends on. Choosing another board
  // therefore doesn't request a new plan.
  const { projectId, ...answers } = batch.value;
  const { plan, isForPresentText } = useBatchPlan(answers);
  // Also null while the projects or columns are still loading, so the board question can show
  // briefly after a project is chosen.
  const board = useBatchBoard(projectId);
  const isCreating = useIsUnderWay(START);
  // Points to an element inside the dialog, which tells `create` after its long request whether
  // this form is still on the page.
  const element = useRef<HTMLDivElement>(null);
  // Takes the board as an argument, because the caller has already checked that it isn't null.
  // `batch.value` is the form as of the click. `createBatch` compares it with the draft later to
  // notice edits made in the meantime.
  const create = (on: BatchBoard) =>
    runOnceAtATime(START, async () => {
      // If some prospects failed, the dialog stays open with them. If the user has closed the
      // dialog during the request, the ref is null and `onClose` isn't called again.
      if ((await createBatch(batch.value, on)) && element.current?.isConnected) onClose();
    });
  // The count comes from the latest plan, even if that plan is for earlier text. With a ready plan
  // for nine prospects and a board, the label offers nine cards. While the user edits the list, it
  // can still say nine, but the button is disabled.
  const label = isCreating
    ? "Creating…"
    : plan?.ready && board
      ? `Create ${counted(plan.prospects.length, "card")}`
      : "Answer everything first";
  // A click sends the present answers, not the plan. Without the check of `isForPresentText`, the
  // user could create cards from text that the server hasn't planned yet.
  const footer = (
    <DialogFooter onBack={onBack}>
      <UnsavedMark draft={batch} />
      <Button
        type="button"
        variant="primary"
        disabled={!isForPresentText || !plan?.ready || !board || isCreating}
        onClick={() => board && void create(board)}
      >
        {label}
      </Button>
    </DialogFooter>
  );
  // The panel is absent until the first plan arrives. Later plans replace it without a gap,
  // because `useBatchPlan` keeps the previous one while it loads the next.
  return (
    <Modal open title="Batch outbound" size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout
        chipId="outreach"
        beside={plan ? <BatchPlanPanel plan={plan} asks={board ? [] : [BOARD_QUESTION]} /> : null}
      >
        <div ref={element} className="flex flex-col gap-4">
          <AnswerFields
            answers={answers}
            onAnswer={batch.change}
            board={<BoardField projectId={projectId} onChoose={(id) => batch.change({ projectId: id })} />}
          />
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}

interface BoardFieldProps {
  projectId: string | null;
  /**
   * Null leaves the batch without a board, which disables the button again.
   */
  onChoose: (projectId: string | null) => void;
}

function BoardField({ projectId, onChoose }: BoardFieldProps) {
  // This is the same query as in `useBatchBoard`, so the options and the board lookup share one
  // cached list.
  const projects = useProjects();
  // A project without a name is listed by its id, as in the name that `useBatchBoard` returns.
  return (
    <Field label="Board" hint="Where the cards land. One card, one worktree, one opportunity.">
      <SearchableSelect
        value={projectId}
        loading={projects.isPending}
        placeholder="Search projects…"
        emptyLabel={emptyListText(projects, "No projects")}
        options={(projects.data ?? []).map(({ id, name }) => ({ value: id, label: name || id }))}
        onChange={onChoose}
      />
    </Field>
  );
}

interface AnswerFieldsProps {
  answers: BatchAnswers;
  /**
   * Gets just the changed answer; the others stay as they are in the draft.
   */
  onAnswer: (given: Partial<BatchAnswers>) => void;
  /**
   * Passed in ready-made, so that the board can stand between the text fields although its value
   * isn't one of `answers`.
   */
  board: ReactNode;
}

function AnswerFields({ answers, onAnswer, board }: AnswerFieldsProps) {
  // Builds the value and the change handler of one field, to be spread into it. Typing "Ann" into
  // the sender field ends in `onAnswer({ sender: "Ann" })`.
  const text = (name: keyof BatchAnswers) => ({
    value: answers[name],
    // Asks only for a target with a `value`, so that one handler fits both `Input` and `Textarea`.
    onChange: ({ target }: { target: { value: string } }) => onAnswer({ [name]: target.value }),
  });
  return (
    <>
      <p className="max-w-[80ch] text-muted">
        A list of cold prospect URLs becomes, for each one, an audit, a rebuilt site, a lead generation plan
        and an email draft ready for review. The product is not the website — it is more customers coming in.
      </p>
      <Field
        label="Prospects"
        hint="One opportunity per line. Nine is a comfortable batch; past about twelve the publish and verify sweeps start timing out."
      >
        <Textarea
          autoFocus
          rows={7}
          className="font-mono"
          spellCheck={false}
          placeholder={"plumber.example\nbakery.example"}
          {...text("prospects")}
        />
      </Field>
      <Field
        label="Credibility hook"
        hint="The one TRUE sentence explaining why a stranger built them a website for nothing. Never claim a closeness you do not have — it is checkable in one search."
      >
        <Textarea
          rows={2}
          placeholder="Two miles from our office on the same street"
          {...text("credibilityHook")}
        />
      </Field>
      <Field
        label="Sender"
        hint="Signs every email: name, title, direct line, email, street address. Write the company name exactly as that company writes it."
      >
        <Textarea rows={3} {...text("sender")} />
      </Field>
      {board}
      <div className="grid gap-4 sm:grid-cols-2">
        <Field label="Mailbox" hint="Which account the drafts are created in.">
          <Input {...text("mailbox")} />
        </Field>
        <Field label="Preview host" hint="Must be reachable without a login.">
          <Input
            className="font-mono"
            spellCheck={false}
            placeholder="https://previews.example"
            {...text("previewHost")}
          />
        </Field>
      </div>
      <Field
        label="Disclaimer"
        hint="Goes in every email footer and on every published page. It has to say the work was built from their own live site, on what date, and that it is an unsolicited concept — not small print you can soften."
      >
        <Textarea rows={2} {...text("disclaimer")} />
      </Field>
    </>
  );
}
