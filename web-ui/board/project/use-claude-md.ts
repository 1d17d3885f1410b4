import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { reportKeptText } from "../../shell/rewriting.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";

const RETRY_MS = 3000;

interface ClaudeMdFields {
  /** Null if there is no file. */
  text: string | null;
  /** The text before an agent rewrote it, which "Revert" restores. Null if there is none. */
  earlier: string | null;
}

/** The unsaved texts, one for each project. */
const drafts = new DraftKind<ClaudeMdFields>("claude-md");

export type ClaudeMd = ReturnType<typeof useClaudeMd>;

export function useClaudeMd(slug: string) {
  const cache = rpc.useUtils();
  const query = rpc.project.readClaudeMd.useQuery(
    { slug },
    {
      // Keeps nothing from an earlier visit, because that text may be out of date and the user would start from it.
      gcTime: 0,
      refetchInterval: ({ state }) => (state.status === "error" ? RETRY_MS : false),
    },
  );
  const failure = useReadFailure(query);
  // Convert CRLF to LF, because text fields do that too, and the text would look changed.
  const stored = query.data?.content?.replaceAll("\r\n", "\n") ?? null;
  const draft = useDraft(drafts, slug, { text: stored, earlier: null });
  const { earlier } = draft.value;
  const text = draft.value.text ?? "";

  const write = rpc.project.writeClaudeMd.useMutation({
    onError: (error) => showToast(errorSentence(error), "error"),
    onSuccess: () => cache.project.readClaudeMd.invalidate({ slug }),
  });
  const rewriting = `rewrite CLAUDE.md ${slug}`;

  return {
    path: query.data?.path,
    text,
    state: stateOf(),
    failure,
    isNew: stored === null,
    draft,
    isSaving: write.isPending,
    isEnhancing: useIsUnderWay(rewriting),
    canRevert: earlier !== null,
    startBlank: () => draft.change({ text: "" }),
    type: (typed: string) => draft.change({ text: typed }),
    revert: () => draft.change({ text: earlier, earlier: null }),
    enhance: () =>
      void runOnceAtATime(rewriting, async () => {
        const answer = draft.awaitAnswer();
        try {
          const { enhancedContent } = await server.project.enhanceClaudeMd.mutate(
            { slug, content: text },
            longCall,
          );
          if (answer({ text: enhancedContent }).length > 0) draft.change({ earlier: text });
          else reportKeptText();
        } catch (error) {
          showToast(`Enhance failed: ${errorSentence(error)}`, "error");
        }
      }),
    save: () => {
      draft
        .save((_changes, _from, { value, began }) =>
          write.mutateAsync({ slug, content: value.text ?? "", began: began.text ?? "" }),
        )
        .catch(() => {});
    },
  };

  function stateOf(): "loading" | "unreadable" | "missing" | "shown" {
    if (draft.value.text !== null) return "shown";
    if (!query.data) return failure === null ? "loading" : "unreadable";
    return "missing";
  }
}
