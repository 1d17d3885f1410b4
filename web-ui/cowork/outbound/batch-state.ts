import { keepPreviousData } from "@tanstack/react-query";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { longCall, type RpcInputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { useSettled } from "../../shell/use-settled.js";

export type BatchAnswers = Required<RpcInputs["outreach"]["plan"]>;

export interface BatchForm extends BatchAnswers {
  /** The project whose board gets the cards. */
  projectId: string | null;
}

const EMPTY: BatchForm = {
  prospects: "",
  sender: "",
  mailbox: "",
  credibilityHook: "",
  previewHost: "",
  disclaimer: "",
  projectId: null,
};

const drafts = new DraftKind<BatchForm>("outbound-batch");

/** There is one, until its cards are made. */
export const useBatch = (): Draft<BatchForm> => useDraft(drafts, "", EMPTY);

/** What the server makes of the answers. While somebody types, that of the text before stays. */
export function useBatchPlan(answers: BatchAnswers) {
  const present = JSON.stringify(answers);
  const settled = useSettled(present);
  const asked: BatchAnswers = JSON.parse(settled);
  const { data, isPlaceholderData } = rpc.outreach.plan.useQuery(asked, {
    placeholderData: keepPreviousData,
    staleTime: 0,
    gcTime: 0,
    retry: false,
  });
  return { plan: data, isForPresentText: settled === present && !isPlaceholderData };
}

/** The column that a new card of the project begins in. */
export function useFirstColumn(slug: string | null): string | undefined {
  const columns = rpc.board.getColumns.useQuery({ slug: slug ?? "" }, { enabled: slug !== null }).data;
  return columns?.toSorted((a, b) => a.position - b.position)[0]?.id;
}

/** Tells how it went. True when every prospect has its card. */
export async function createBatch(
  answers: BatchAnswers,
  { slug, columnId }: { slug: string; columnId: string },
): Promise<boolean> {
  const entry = drafts.entryOf("");
  const sent = entry.edits;
  const end = entry.awaitStart();
  try {
    const { created, existing, failed, expected, allCreated } = await server.outreach.createBatch.mutate(
      { ...answers, slug, columnId },
      longCall,
    );
    void refreshCards();
    const known = existing.length > 0 ? `. Already on the board: ${existing.join(", ")}` : "";
    if (allCreated) {
      end();
      showToast(`${created.length} workspace(s) created${known}`, "success");
    } else {
      // What is left to do. A list that was changed meanwhile is somebody's next one.
      const left = failed.map(({ url }) => url).join("\n");
      if (entry.edits.typed.prospects === sent.typed.prospects) entry.change({ prospects: left });
      const hosts = failed.map(({ host }) => host).join(", ");
      showToast(`${created.length} of ${expected} created. Failed: ${hosts}${known}`, "error");
    }
    return allCreated;
  } catch (error) {
    showToast(errorSentence(error, "Could not create the batch"), "error");
    return false;
  }
}
