/*
 * Renders the floating bar of the board, which trashes, moves or unselects the selected cards and
 * names the source card while cards are being linked. The selection and the link source live in
 * the marks of MarksContext; the bar reads them with useMarks and changes them through clear and
 * unselect. SelectionBar reduces the marked ids to cards that can still be acted on, and mounts
 * OpenBar only if ids or a link source remain. Trashing drops the selection at once, while a move
 * keeps it until the server has answered.
 */
import { useContext, useRef } from "react";
import { TRASH_COLUMN } from "../../common/records/columns.js";
import { Button } from "../kit/button.js";
import { confirmDialog } from "../kit/dialog-queue.js";
import { errorSentence } from "../kit/error-sentence.js";
import { useLayer } from "../kit/layer.js";
import { rpc } from "../kit/rpc.js";
import { Select } from "../kit/select.js";
import { showToast } from "../kit/toast-store.js";
import { useAction } from "../kit/use-action.js";
import { refreshCards } from "../shell/cards/card-lists.js";
import { trashCards } from "../shell/cards/move-card.js";
import type { ListedCard } from "../shell/cards/types.js";
import { useBoard } from "./board-context.js";
import { MarksContext, useMarks } from "./board-marks.js";

interface SelectionBarProps {
  cards: readonly ListedCard[];
}

/**
 * Shows what the user can do with the selected cards, or what a click does while they are linking cards. Escape ends
 * both.
 */
export function SelectionBar({ cards }: SelectionBarProps) {
  // These are the raw marks, which may name cards that are gone. With a and b marked and b in the
  // trash, the bar shows "1 selected" and acts on a alone, while the marks keep both ids.
  const chosen = useMarks((marks) => marks.selected);
  const source = useMarks((marks) => marks.source);
  // Leave out cards that a colleague has deleted or moved to the trash in the meantime.
  const selected = chosen.filter((id) =>
    cards.some((card) => card.id === id && card.columnId !== TRASH_COLUMN),
  );
  return selected.length > 0 || source !== null ? (
    <OpenBar cards={cards} selected={selected} source={source} />
  ) : null;
}

interface OpenBarProps extends SelectionBarProps {
  selected: readonly string[];
  /**
   * The id of the card that the link starts from, or null while the user isn't linking.
   */
  source: string | null;
}

function OpenBar({ cards, selected, source }: OpenBarProps) {
  const { slug } = useBoard();
  const marks = useContext(MarksContext);
  const bar = useRef<HTMLDivElement>(null);
  // `isOpen` can be constant, because SelectionBar unmounts this component when there is nothing
  // to show. Escape calls `clear` instead of the buttons' `unselect`, since it has to end linking
  // as well.
  useLayer({ isOpen: true, element: bar, onEscape: () => marks.clear() });
  // Falls back to the id when the card is no longer in the list, so the sentence still names
  // something.
  const sourceTitle = cards.find(({ id }) => id === source)?.title ?? source;
  const trashAll = () => {
    // trashCards takes whole cards, so the ids are matched against the list again. The call isn't
    // awaited, and the bar loses its selection right away.
    void trashCards(
      slug,
      cards.filter(({ id }) => selected.includes(id)),
    );
    marks.unselect();
  };
  return (
    <div
      ref={bar}
      className="absolute inset-x-0 bottom-4 z-2 mx-auto flex w-fit max-w-[calc(100%-2rem)] animate-rise flex-col gap-2 rounded-card border border-hairline-strong bg-elev p-2 pl-3.5 shadow-float"
    >
      {source !== null && (
        <p role="status" className="flex min-w-0 items-center gap-1.5">
          <span className="shrink-0 text-muted">Click the card that waits for</span>
          <strong title={sourceTitle ?? undefined} className="min-w-0 truncate font-medium">
            {sourceTitle}
          </strong>
        </p>
      )}
      {selected.length > 0 && (
        <div role="toolbar" aria-label="Selected cards" className="flex items-center gap-2">
          <span className="digits mr-2 shrink-0 font-medium">{`${selected.length} selected`}</span>
          <Button type="button" variant="ghost" size="sm" onClick={trashAll}>
            Trash All
          </Button>
          <MoveToProjectDialog selected={selected} />
          <Button type="button" variant="ghost" size="sm" onClick={() => marks.unselect()}>
            Clear
          </Button>
        </div>
      )}
    </div>
  );
}

function MoveToProjectDialog({ selected }: { selected: readonly string[] }) {
  const { slug } = useBoard();
  const marks = useContext(MarksContext);
  // Project ids are compared with the slug, so the current project isn't offered as a destination.
  // The list is empty until the query answers, which also disables the select.
  const projects = rpc.project.list.useQuery().data?.filter(({ id }) => id !== slug) ?? [];
  const move = useAction(rpc.board.moveCards, {
    onFailed: (error) => showToast(`Move failed: ${errorSentence(error)}`, "error"),
    // Reports only skipped cards, one line each with the reason. With 3 moved and 1 skipped, the
    // toast starts with "Moved 3, skipped 1." and stays open so that the reason can be read.
    onDone: ({ moved, skipped }) => {
      if (skipped.length > 0) {
        const reasons = skipped.map(({ cardId, reason }) => `${cardId}: ${reason}`).join("\n");
        showToast(`Moved ${moved.length}, skipped ${skipped.length}.\n\n${reasons}`, "warn", {
          sticky: true,
        });
      }
      // Skipped cards are unselected too, although they remain on this board.
      marks.unselect();
      void refreshCards();
    },
  });
  // Runs on each choice in the select. Its value is fixed to the empty string, so it returns to
  // the placeholder and the same project can be chosen again after a declined question.
  const askToMove = async (destSlug: string) => {
    const project = projects.find(({ id }) => id === destSlug);
    // The placeholder option has an empty value that matches no project, so choosing it does
    // nothing.
    if (!project) return;
    const cards = selected.length === 1 ? "card" : "cards";
    const question = `Move ${selected.length} ${cards} to "${project.name}"? All fields are copied and the originals are deleted. Cards with live sessions are skipped.`;
    if (await confirmDialog(question, { title: "Move to another project", confirmLabel: "Move" }))
      move.run({ sourceSlug: slug, destSlug, cardIds: [...selected] });
  };
  return (
    <span title="Move selected cards to a different project" className="w-52">
      <Select
        value=""
        aria-label="Move selected cards to a different project"
        disabled={move.isBusy || projects.length === 0}
        onChange={(event) => void askToMove(event.target.value)}
        className="h-7!"
      >
        <option value="">{move.isBusy ? "Moving…" : "Move to project…"}</option>
        {projects.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </Select>
    </span>
  );
}
