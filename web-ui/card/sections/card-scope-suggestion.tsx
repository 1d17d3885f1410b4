/*
 * Loads a card's scope relation, keeps it fresh by polling, and passes it to ScopeSuggestionBar
 * together with the two actions on a suggestion. Linking and dismissing both go through `save`,
 * which holds the busy and error state and reads the scope again afterwards.
 */
import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { rpc, server } from "../../kit/rpc.js";
import { pageCache } from "../../shell/page-cache.js";
import type { CardScopeSuggestionProps } from "../card-props.js";
import { ScopeSuggestionBar } from "./scope-suggestion-bar.js";

/**
 * Times are in milliseconds. Mounting again within 10 seconds uses the cached answer, and while
 * mounted the query repeats every 15 seconds. A failed request is not retried at once.
 */
const QUERY = { staleTime: 10_000, refetchInterval: 15_000, retry: false };

/** Shows how a card relates to the project's agreed scope. Shows nothing if that isn't known. */
export function CardScopeSuggestion({ slug, cardId, cardTitle, onOpenScope }: CardScopeSuggestionProps) {
  const { data: scope } = rpc.sow.cardScope.useQuery({ slug, cardId }, QUERY);
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState<string | null>(null);
  if (!scope) return null;

  // Clears the previous error first, so an old message does not stay beside a new attempt. The
  // buttons stay disabled until the refresh is done, not just the change, so they are not offered
  // again over the old suggestion.
  const save = async (change: () => Promise<unknown>, failure: string) => {
    setError(null);
    setSaving(true);
    try {
      await change();
    } catch (reason) {
      setError(errorSentence(reason, failure));
    }
    // Read the scope again even after a failure, because some of the links may have been saved.
    await refreshScope(slug, cardId);
    setSaving(false);
  };
  // Sends the links one after another and stops at the first failure. If the second of three
  // fails, the first is saved and the third is never sent.
  const link = async () => {
    for (const itemId of scope.suggestion?.itemIds ?? []) {
      const card = { kind: "card", ref: cardId, title: cardTitle, source: "manual" } as const;
      await server.sow.link.mutate({ slug, itemId, ...card });
    }
  };
  return (
    <ScopeSuggestionBar
      scope={scope}
      linking={isSaving}
      error={error}
      onLink={() => void save(link, "The link could not be saved. Try again.")}
      onDismiss={() =>
        void save(
          () => server.sow.dismissSuggestion.mutate({ slug, cardId }),
          "The suggestion could not be cleared. Try again.",
        )
      }
      onOpenScope={onOpenScope}
    />
  );
}

/**
 * Besides this card's own entry, it invalidates two reads that are keyed by the project alone.
 */
async function refreshScope(slug: string, cardId: string): Promise<void> {
  await Promise.all([
    pageCache.sow.cardScope.invalidate({ slug, cardId }),
    pageCache.sow.boardScope.invalidate({ slug }),
    pageCache.sow.get.invalidate({ slug }),
  ]);
}
