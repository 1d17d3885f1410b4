import { keepPreviousData } from "@tanstack/react-query";
import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, type RpcInputs, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { useSettled } from "../../shell/use-settled.js";

export type BatchAnswers = Required<RpcInputs["outreach"]["plan"]>;

interface BatchState {
  answers: BatchAnswers;
  /** The project whose board gets the cards. */
  projectId: string | null;
}

const EMPTY: BatchState = {
  answers: {
    prospects: "",
    sender: "",
    mailbox: "",
    credibilityHook: "",
    previewHost: "",
    disclaimer: "",
  },
  projectId: null,
};

/** For the life of the page, until the cards are made. */
const batch = new KeptState(EMPTY);

export const useBatch = () => useKeptState(batch, (state) => state);
export const chooseProject = (projectId: string | null) => batch.change({ projectId });
export const answer = (given: Partial<BatchAnswers>) =>
  batch.change({ answers: { ...batch.get().answers, ...given } });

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
export async function createBatch(slug: string, columnId: string): Promise<boolean> {
  try {
    const input = { ...batch.get().answers, slug, columnId };
    const { created, failed, expected, allCreated } = await server.outreach.createBatch.mutate(
      input,
      longCall,
    );
    void refreshCards();
    if (allCreated) {
      batch.change(EMPTY);
      showToast(`${created.length} workspace(s) created`, "success");
    } else {
      const hosts = failed.map(({ host }) => host).join(", ");
      showToast(`${created.length} of ${expected} created. Failed: ${hosts}`, "error");
    }
    return allCreated;
  } catch (error) {
    showToast(errorSentence(error, "Could not create the batch"), "error");
    return false;
  }
}
