import { keepPreviousData } from "@tanstack/react-query";
import { counted } from "../../../common/counted.js";
import { textOf } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { longCall, type RpcInputs, rpc, server } from "../../kit/rpc.js";
import { showToast, takeBackToast } from "../../kit/toast-store.js";
import { refreshCards } from "../../shell/cards/card-lists.js";
import { storedValue } from "../../shell/sessions/stored-value.js";
import { recordOf } from "../../shell/stored.js";
import { useSettled } from "../../shell/use-settled.js";
import { openProjectBoard } from "../../shell/window-events.js";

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

const drafts = new DraftKind<BatchForm>("outbound-batch", { startsSomething: true });

/** What the batch before was made with. The next one goes to other prospects, and is the same in all else. */
const lastBatch = storedValue<BatchForm>("plenara:outbound-batch", (stored) => {
  const { projectId, ...answers } = recordOf(stored);
  const texts = Object.keys(EMPTY).map((name) => [name, textOf(answers[name])]);
  return { ...EMPTY, ...Object.fromEntries(texts), projectId: textOf(projectId) || null };
});

/** There is one, until its cards are made. */
export const useBatch = (): Draft<BatchForm> => useDraft(drafts, "", lastBatch.use());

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

export interface BatchBoard {
  slug: string;
  /** Of its project. */
  name: string;
  /** The column that new cards begin in. */
  column: { id: string; title: string };
}

export function useProjects() {
  return rpc.project.list.useQuery(undefined, { staleTime: 60_000 });
}

/** Null while none is chosen, or it can't be read yet. */
export function useBatchBoard(projectId: string | null): BatchBoard | null {
  const project = useProjects().data?.find(({ id }) => id === projectId);
  const slug = project?.id ?? "";
  const columns = rpc.board.getColumns.useQuery({ slug }, { enabled: slug !== "" }).data;
  const column = columns?.toSorted((a, b) => a.position - b.position)[0];
  return project && column ? { slug, name: project.name || slug, column } : null;
}

/** Of the prospects that have no card yet. The form holds them, so the next batch is the next try. */
const LEFT = "outbound batch";

/** Tells how it went. True when every prospect has its card. */
export async function createBatch(form: BatchForm, { slug, name, column }: BatchBoard): Promise<boolean> {
  const { projectId: _, ...answers } = form;
  const entry = drafts.entryOf("");
  const end = entry.awaitStart();
  takeBackToast(LEFT);
  try {
    const { created, existing, failed, expected, allCreated } = await server.outreach.createBatch.mutate(
      { ...answers, slug, columnId: column.id },
      longCall,
    );
    void refreshCards();
    const known = existing.length > 0 ? `Already on the board: ${existing.join(", ")}.` : "";
    const open = { label: "Open the board", run: () => openProjectBoard(slug) };
    const options = { sticky: true, actions: [open] };
    if (allCreated) {
      lastBatch.set({ ...form, prospects: "" });
      end();
      const are = created.length === 1 ? "is" : "are";
      const made = `${counted(created.length, "card")} ${are} in the ${column.title} of ${name}.`;
      showToast([created.length > 0 && made, known].filter(Boolean).join(" "), "success", options);
    } else {
      // What is left to do. A list that was changed meanwhile is somebody's next one.
      const left = failed.map(({ url }) => url).join("\n");
      if (entry.edits.typed.prospects === form.prospects) entry.change({ prospects: left });
      const hosts = failed.map(({ host }) => host).join(", ");
      const made = `${created.length} of ${expected} created. Failed: ${hosts}.`;
      showToast([made, known].filter(Boolean).join(" "), "error", { ...options, key: LEFT });
    }
    return allCreated;
  } catch (error) {
    showToast(errorSentence(error, "Could not create the batch"), "error");
    return false;
  }
}
