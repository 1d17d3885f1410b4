/*
 * Runs the moves of a project's board between this machine and the team cloud, and tells the user
 * how each one ended. Disconnecting and removing ask for confirmation before they call the server.
 * A sync starts without a question and asks only if the server reports that another project is in
 * the way. Moves that complete show a toast and refresh the cached projects and boards.
 */
import { counted } from "../../../kit/counted.js";
import { type ConfirmOptions, confirmDialog } from "../../../kit/dialog-queue.js";
import { errorSentence } from "../../../kit/error-sentence.js";
import { longCall, rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { refusalCause } from "../../../shell/refusal.js";
import type { ProjectRecord } from "../groups.js";
import { boardSyncNotice } from "./sync-texts.js";

/**
 * Takes the name of the action first and returns the handler for its error, so it can be passed as
 * `onFailed` or called directly.
 */
const failed = (what: string) => (error: unknown) =>
  showToast(`${what} failed: ${errorSentence(error)}`, "error");

/**
 * Returns the actions that move a project's board into the team cloud, disconnect it on this machine, or remove it for
 * everyone.
 */
export function useCloudMoves({ id, name }: ProjectRecord) {
  const cache = rpc.useUtils();
  // Covers all cached reads of projects and boards, because a move can change the project's
  // record, the cloud list and the cards.
  const refresh = () => Promise.all([cache.project.invalidate(), cache.board.invalidate()]);
  const input = { slug: id };

  const sync = useAction(rpc.project.syncToVoxbury, {
    trpc: longCall,
    onDone(result) {
      // Cards that fail are part of a successful result, so the notice may be an error here too.
      const { text, tone } = boardSyncNotice(result);
      showToast(text, tone);
      return refresh();
    },
    async onFailed(error) {
      // Only a clash with another project leads to the question about merging. Any other error
      // becomes an ordinary toast.
      const other = refusalCause(error, "OTHER_PROJECT");
      if (!other) return failed("Sync")(error);
      const repository = other.repoUrl ? ` Its repository is ${other.repoUrl}.` : " It names no repository.";
      const question = `Voxbury has another project "${other.name}" already.${repository}\n\nPut the cards of both onto one board, for the whole team?`;
      const isMeant = await confirmDialog(question, {
        title: "Merge two boards",
        confirmLabel: "Merge the boards",
        danger: true,
      });
      // Runs the same sync again, now with the user's consent to merge. If the user declines,
      // nothing more is sent and no toast appears.
      if (isMeant) sync.run({ ...input, mergeBoards: true });
    },
  });

  const disconnect = useAction(rpc.project.disconnectProjectFromVoxbury, {
    trpc: longCall,
    // With 2 cards the toast includes " 2 cards copied to your local board.", and with 0 it leaves
    // that sentence out.
    onDone({ cardsBackedUp }) {
      const backup =
        cardsBackedUp > 0 ? ` ${counted(cardsBackedUp, "card")} copied to your local board.` : "";
      showToast(
        `Disconnected from Voxbury locally.${backup} Teammates still see this project on Voxbury.`,
        "info",
      );
      return refresh();
    },
    onFailed: failed("Disconnect"),
  });

  const remove = useAction(rpc.project.removeProjectFromVoxbury, {
    trpc: longCall,
    onDone(result) {
      // The call can succeed without removing the project. The reason is then shown as a warning,
      // and the caches are refreshed in both cases.
      if (!result.removed) showToast(result.reason, "warn");
      else {
        const { cardsBackedUp } = result;
        const backup =
          cardsBackedUp > 0
            ? `${counted(cardsBackedUp, "card")} backed up to your local board.`
            : "No cards to back up.";
        showToast(`Project removed from Voxbury. ${backup}`, "info");
      }
      return refresh();
    },
    onFailed: failed("Remove"),
  });

  // Builds a click handler that calls `run` only after the user confirms. Callers can't pass
  // `danger`, because it is set for each of these questions.
  const askFirst =
    (question: string, options: Omit<ConfirmOptions, "danger">, run: (of: typeof input) => void) =>
    async () => {
      if (await confirmDialog(question, { ...options, danger: true })) run(input);
    };
  // Exposes `ask` instead of the raw `run`, so a component can't skip the confirmation or request
  // a merge by itself.
  return {
    sync: { isBusy: sync.isBusy, ask: () => sync.run(input) },
    disconnect: {
      isBusy: disconnect.isBusy,
      ask: askFirst(
        `Disconnect "${name}" from Voxbury on this machine? Cards will be copied to your local board first. The project stays on Voxbury for teammates.`,
        { title: "Disconnect from Voxbury", confirmLabel: "Disconnect" },
        disconnect.run,
      ),
    },
    remove: {
      isBusy: remove.isBusy,
      ask: askFirst(
        `Remove "${name}" from Voxbury for everyone? Cards will be backed up to your local board first, then deleted from the cloud. Teammates will stop seeing it.`,
        { title: "Remove from Voxbury", confirmLabel: "Remove for everyone" },
        remove.run,
      ),
    },
  };
}
