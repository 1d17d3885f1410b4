import { useState } from "react";
import { BACKLOG_COLUMN, DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { confirmDialog } from "../../kit/dialog-queue.js";
import type { MenuItem } from "../../kit/dropdown-menu.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { takeOutOfTrash, trashCards } from "../../shell/cards/move-card.js";
import { startAfresh } from "../../shell/cards/resume-card.js";
import { useIsStarting } from "../../shell/cards/start-card.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { TURN_INTO_SKILL_LABEL } from "../../shell/session-actions.js";
import { useCanTurnIntoSkill, useTurnIntoSkill } from "../../shell/session-procedures.js";
import type { OpenDesign } from "../card-props.js";
import type { OpenCard } from "../use-open-card.js";
import { moveToProject } from "./move-to-project.js";

interface MoreActions {
  onBack: () => void;
  onSelectTask: (cardId: string) => void;
  /** Opens the card's design. Null if the card can't have one. */
  design: OpenDesign | null;
}

/** Returns the entries of the "More" menu. */
export function useMoreItems(open: OpenCard, { onBack, onSelectTask, design }: MoreActions): MenuItem[] {
  const { slug, cardId } = open;
  const isShown = useIsShown();
  const leave = () => isShown() && onBack();
  const cardItems = useCardItems(open, leave, (id) => isShown() && onSelectTask(id));

  const mayHaveSkill = !!open.session && open.columnId !== TRASH_COLUMN;
  const canTurnIntoSkill = useCanTurnIntoSkill(slug, cardId, {
    state: open.session?.state,
    isWanted: mayHaveSkill,
  });
  const build = useTurnIntoSkill(slug, cardId);
  const isStarting = useIsStarting(cardId);
  const items: MenuItem[] = [];
  if (mayHaveSkill && canTurnIntoSkill) {
    items.push({
      label: TURN_INTO_SKILL_LABEL,
      disabled: build.isStarting,
      onSelect: build.start,
    });
  }
  if (canStartAfresh(open)) {
    items.push({
      label: "Start afresh",
      disabled: isStarting,
      title: "Begin this task anew, in a conversation that knows nothing of the earlier one",
      onSelect: () => void startAfresh(slug, cardId),
    });
  }
  if (design) {
    items.push({
      label: design.busy ? "Finding the design…" : "Open in Studio",
      disabled: design.busy,
      onSelect: design.open,
    });
  }
  return open.focus ? items : [...items, ...cardItems];
}

/**
 * Whether the menu has "Start afresh". Only a card with a conversation needs it, because "Start Task" usually continues
 * that conversation.
 */
function canStartAfresh({ session, columnId, focus, hasFolder }: OpenCard): boolean {
  const isOver = columnId === DONE_COLUMN || columnId === TRASH_COLUMN;
  return !!session?.claudeSessionId && !isOver && !focus && hasFolder;
}

function useCardItems(open: OpenCard, leave: () => void, select: (cardId: string) => void): MenuItem[] {
  const { slug, cardId, edits, title } = open;
  const card = { slug, cardId };
  const [isMoving, setMoving] = useState(false);
  const [isTrashing, setTrashing] = useState(false);
  const duplicate = useAction(rpc.board.duplicateCard, {
    onDone: ({ id }) => {
      void refreshCards();
      select(id);
    },
  });
  const remove = useAction(rpc.board.removeFromVoxbury, {
    onDone: ({ removed, reason }) => {
      void refreshCards();
      if (removed) showToast("Removed from Voxbury. Local copy is unchanged.", "info");
      else if (reason) showToast(reason, "warn");
    },
    onFailed: (error) => showToast(`Remove failed: ${errorSentence(error)}`, "error"),
  });

  /** Saves the user's changes first, because the server copies or moves the saved card. */
  const afterSaving = async (go: () => unknown) => {
    const reason = await edits.save();
    if (reason) showToast(reason, "error");
    else await go();
  };
  const move = async () => {
    setMoving(true);
    if (await moveToProject(slug, cardId, title)) leave();
    setMoving(false);
  };
  const trash = async (listed: ListedCard) => {
    setTrashing(true);
    const [trashed] = await trashCards(slug, [listed]);
    setTrashing(false);
    void refreshCards();
    if (trashed) leave();
  };
  const askToRemove = async () => {
    const question = "If this card is in Voxbury, your teammates stop seeing it. It stays on this computer.";
    if (await confirmDialog(question, { title: "Remove from Voxbury", confirmLabel: "Remove" }))
      remove.run(card);
  };
  // Hide "Remove from Voxbury" until the project is loaded, because only then is it known whether a local copy would
  // remain.
  const hasLocalCopy = open.project !== undefined && !open.project.cloudSynced;
  return [
    {
      label: duplicate.isBusy ? "Duplicating…" : "Duplicate",
      disabled: duplicate.isBusy,
      title: "Clone this card to the backlog with all settings intact",
      onSelect: () => void afterSaving(() => duplicate.run(card)),
    },
    {
      label: isMoving ? "Moving…" : "Move to project…",
      disabled: isMoving,
      title: "Move this card to a different project",
      onSelect: () => void afterSaving(move),
    },
    ...(hasLocalCopy
      ? [
          {
            label: remove.isBusy ? "Removing…" : "Remove from Voxbury",
            disabled: remove.isBusy,
            danger: true,
            title: "If this card is in Voxbury, your teammates stop seeing it. It stays on this computer.",
            onSelect: () => void askToRemove(),
          },
        ]
      : []),
    open.columnId === TRASH_COLUMN
      ? {
          label: "Move to Backlog",
          disabled: !open.card,
          onSelect: () => open.card && void takeOutOfTrash(slug, open.card, BACKLOG_COLUMN),
        }
      : {
          label: "Move to Trash",
          disabled: isTrashing || !open.card,
          danger: true,
          onSelect: () => open.card && void trash(open.card),
        },
  ];
}
