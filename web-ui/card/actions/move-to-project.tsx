/*
 * Moves one card to another project in four steps: ask the server whether it refuses, let the user
 * pick a project, have them confirm, then move. Each step can end the process with false, and true
 * means that the server reported the card as moved. Failures of the move are shown as a toast and
 * not thrown, so a caller needs only the result.
 */
import { confirmDialog } from "../../kit/dialog-queue.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Modal } from "../../kit/modal.js";
import { emptyListText } from "../../kit/read-failure.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { askInDialog } from "../../shell/page-dialogs.js";

/** Asks for another project and moves the card there. Returns whether the card was moved. */
export async function moveToProject(slug: string, cardId: string, title = "this task"): Promise<boolean> {
  // If this check itself fails, it counts as no refusal and the user can go on. The move below
  // still reports its own errors and skipped cards.
  const { reason } = await server.board.cardMoveRefusal
    .query({ slug, cardId })
    .catch(() => ({ reason: null }));
  if (reason) {
    showToast(reason, "warn");
    return false;
  }
  // Closing the dialog answers null, so the promise settles in that case too.
  const destSlug = await askInDialog<string | null>((answer) => (
    <ProjectDialog slug={slug} onPick={answer} onClose={() => answer(null)} />
  ));
  const question = `Move "${title}" to another project? All fields will be copied and the original deleted.`;
  const options = { title: "Move to another project", confirmLabel: "Move" };
  // The confirmation is asked only after a project was picked.
  if (!destSlug || !(await confirmDialog(question, options))) return false;
  try {
    const input = { sourceSlug: slug, destSlug, cardIds: [cardId] };
    const { moved, skipped } = await server.board.moveCards.mutate(input, longCall);
    // Not waited for, so the result doesn't depend on the lists being read again.
    void refreshCards();
    // A skipped card is no exception: the call succeeds and gives a reason. The toast is sticky so
    // that there is time to read it.
    if (skipped.length > 0) {
      const reasons = skipped.map((each) => `${each.cardId}: ${each.reason}`);
      const counts = `Moved ${moved.length}, skipped ${skipped.length}.`;
      showToast([counts, "", ...reasons].join("\n"), "warn", { sticky: true });
    }
    return moved.length > 0;
  } catch (error) {
    showToast(`Move failed: ${errorSentence(error)}`, "error");
    return false;
  }
}

interface ProjectDialogProps {
  slug: string;
  onPick: (project: string | null) => void;
  onClose: () => void;
}

function ProjectDialog({ slug, onPick, onClose }: ProjectDialogProps) {
  const projects = rpc.project.list.useQuery();
  // The given slug is compared with both id and slug, so the current project is left out whichever
  // of them the caller passes. The picked value is an id.
  const others = (projects.data ?? []).filter((project) => project.id !== slug && project.slug !== slug);
  return (
    <Modal open size="sm" title="Move to project" onClose={onClose}>
      <SearchableSelect
        value={null}
        options={others.map(({ id, name }) => ({ value: id, label: name }))}
        placeholder="Pick a project"
        searchPlaceholder="Search projects"
        emptyLabel={emptyListText(projects, "No other projects")}
        aria-label="Project"
        onChange={onPick}
      />
    </Modal>
  );
}
