import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";

const RETRY_MS = 3000;

/** What the user has made of the file and not saved yet. No answer takes it away. */
interface Draft {
  text: string;
  /** The text that an agent rewrote, to go back to. */
  earlier: string | null;
}

export type ClaudeMd = ReturnType<typeof useClaudeMd>;

export function useClaudeMd(slug: string) {
  const cache = rpc.useUtils();
  const query = rpc.project.readClaudeMd.useQuery(
    { slug },
    {
      // What was read for an earlier visit may be old, and typing would begin with it.
      gcTime: 0,
      refetchInterval: ({ state }) => (state.status === "error" ? RETRY_MS : false),
    },
  );
  const failure = useReadFailure(query);
  const [draft, setDraft] = useState<Draft | null>(null);
  const stored = query.data?.content ?? null;
  const text = draft?.text ?? stored ?? "";

  const write = useAction(rpc.project.writeClaudeMd, {
    onDone: (_, { content }) => {
      cache.project.readClaudeMd.setData({ slug }, (file) => file && { ...file, content });
      // What was typed since is still to be saved.
      setDraft((now) => (now && now.text !== content ? { text: now.text, earlier: null } : null));
      void cache.project.readClaudeMd.invalidate({ slug });
    },
  });
  const rewrite = useAction(rpc.project.enhanceClaudeMd, {
    trpc: longCall,
    onDone: ({ enhancedContent }) =>
      setDraft((now) => ({ text: enhancedContent, earlier: now?.text ?? stored ?? "" })),
    onFailed: (error) => showToast(`Enhance failed: ${errorSentence(error)}`, "error"),
  });

  return {
    path: query.data?.path,
    text,
    state: stateOf(),
    failure,
    isNew: stored === null,
    isChanged: draft !== null,
    isSaving: write.isBusy,
    isEnhancing: rewrite.isBusy,
    canRevert: draft !== null && draft.earlier !== null,
    startBlank: () => setDraft({ text: "", earlier: null }),
    type: (typed: string) => setDraft((now) => ({ text: typed, earlier: now?.earlier ?? null })),
    revert: () => setDraft((now) => now && { text: now.earlier ?? now.text, earlier: null }),
    enhance: () => rewrite.run({ slug, content: text }),
    save: () => write.run({ slug, content: text }),
  };

  function stateOf(): "loading" | "unreadable" | "missing" | "shown" {
    if (draft) return "shown";
    if (!query.data) return failure === null ? "loading" : "unreadable";
    return stored === null ? "missing" : "shown";
  }
}
