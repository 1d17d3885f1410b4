import { keepPreviousData } from "@tanstack/react-query";
import { counted } from "../../../common/counted.js";
import { textOf } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { longCall, type RpcInputs, rpc, server } from "../../kit/rpc.js";
import { showToast, withdrawToast } from "../../kit/toast-store.js";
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

/**
 * The answers of the last batch. They fill in the form for the next one, which usually differs only in its prospects.
 */
const lastBatch = storedValue<BatchForm>("plenara:outbound-batch", (stored) => {
  const { projectId, ...answers } = recordOf(stored);
  const texts = Object.keys(EMPTY).map((name) => [name, textOf(answers[name])]);
  return { ...EMPTY, ...Object.fromEntries(texts), projectId: textOf(projectId) || null };
});

/** The form of the next batch. It keeps its content until all cards are created. */
export const useBatch = (): Draft<BatchForm> => useDraft(drafts, "", lastBatch.use());

/**
 * Returns the server's plan for these answers. While the user types, returns the plan for the previous text, and
 * `isForPresentText` is false.
 */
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
  /** The project's name. */
  name: string;
  /** The column for new cards. */
  column: { id: string; title: string };
}

export function useProjects() {
  return rpc.project.list.useQuery(undefined, { staleTime: 60_000 });
}

/** Returns the board that gets the cards. Null if no project is chosen, or if its board hasn't been read. */
export function useBatchBoard(projectId: string | null): BatchBoard | null {
  const project = useProjects().data?.find(({ id }) => id === projectId);
  const slug = project?.id ?? "";
  const columns = rpc.board.getColumns.useQuery({ slug }, { enabled: slug !== "" }).data;
  const column = columns?.toSorted((a, b) => a.position - b.position)[0];
  return project && column ? { slug, name: project.name || slug, column } : null;
}

/** The key of the notice about prospects that have no card yet. They stay in the form for another try. */
const FAILED_NOTICE = "outbound batch";

/** Creates the cards and tells the user the result. Returns whether every prospect has a card. */
export async function createBatch(form: BatchForm, { slug, name, column }: BatchBoard): Promise<boolean> {
  const { projectId: _, ...answers } = form;
  const entry = drafts.entryOf("");
  const end = entry.awaitStart();
  withdrawToast(FAILED_NOTICE);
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
      // Leaves only the failed prospects in the form, unless the user has changed the list in the meantime.
      const left = failed.map(({ url }) => url).join("\n");
      if (entry.edits.typed.prospects === form.prospects) entry.change({ prospects: left });
      const hosts = failed.map(({ host }) => host).join(", ");
      const made = `${created.length} of ${expected} created. Failed: ${hosts}.`;
      showToast([made, known].filter(Boolean).join(" "), "error", { ...options, key: FAILED_NOTICE });
    }
    return allCreated;
  } catch (error) {
    showToast(errorSentence(error, "Could not create the batch"), "error");
    return false;
  }
}
