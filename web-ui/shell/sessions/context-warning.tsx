/*
 * Asks, in a dialog that opens by itself, whether to compact a session whose context has grown
 * large. `sessionToAskAbout` picks the session, `useQuietMoment` holds the dialog back until the
 * user pauses, and `asked` then pins the session so that later polls don't swap it. Both decisions
 * end in `answer`, which records the session in the module's set and drops the pin, after which
 * another session with a warning can take its place.
 */
import { useEffect, useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Modal } from "../../kit/modal.js";
import { rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import type { ProjectCards, SessionMap } from "../project-records.js";
import { costMultiple, sessionToAskAbout, tokenText } from "./context-size.js";
import { useQuietMoment } from "./quiet-moment.js";

export interface ContextWarningProps {
  slug: string;
  sessionMap: SessionMap | undefined;
  cards: ProjectCards;
}

/**
 * One shared object. A new `{}` as the default would differ on each render and run the effect
 * below each time.
 */
const NO_SESSIONS: SessionMap = {};

/**
 * The sessions that the user has decided about, so that the user isn't asked about them again. A session is removed
 * once its warning ends.
 */
const answered = new Set<string>();
/**
 * Includes the slug because the set belongs to the module and outlives a change of project. "shop"
 * and "t1" give "shop/t1".
 */
const keyOf = (slug: string, taskId: string) => `${slug}/${taskId}`;

/** Asks whether to compact the live session with the largest context. */
export function ContextWarning({ slug, sessionMap = NO_SESSIONS, cards }: ContextWarningProps) {
  const [asked, setAsked] = useState<string | null>(null);
  const cache = rpc.useUtils();
  // Takes the task from the request, since the dialog may have moved on when a response arrives.
  // Changing the set doesn't make React render, so `setAsked` must follow it.
  const answer = (task: { slug: string; taskId: string }) => {
    answered.add(keyOf(task.slug, task.taskId));
    setAsked(null);
  };
  const readAgain = () => cache.session.list.invalidate();
  const dismissal = useAction(rpc.session.dismissContextWarning, { onDone: readAgain, onFailed: () => {} });
  const compact = useAction(rpc.session.compact, {
    onDone: (_, task) => {
      answer(task);
      void readAgain();
      showToast("Compacting — the session will summarise its history", "success");
    },
    // A failure counts as an answer too, so the dialog closes instead of offering the same session
    // again.
    onFailed: (error, task) => {
      answer(task);
      showToast(errorSentence(error), "error");
    },
  });

  // Forget the user's decision once a session has no warning, because it may get a new one when it grows further.
  useEffect(() => {
    for (const [taskId, { contextWarning }] of Object.entries(sessionMap)) {
      if (!contextWarning) answered.delete(keyOf(slug, taskId));
    }
  }, [slug, sessionMap]);

  const session = sessionToAskAbout(sessionMap, (taskId) => answered.has(keyOf(slug, taskId)), asked);
  const mayAsk = useQuietMoment(session !== null);
  if (!session || !mayAsk) return null;
  const { taskId, tokens } = session;
  // Pins the session only once the dialog may open. Until then the largest context wins: if A has
  // 300,000 tokens and B reaches 400,000 during the wait, B is asked about. The condition ends the
  // extra render, because `asked` then equals `taskId`.
  if (asked !== taskId) setAsked(taskId);
  const title = cards?.find(({ id }) => id === taskId)?.title ?? taskId;
  const keepGoing = () => {
    // The modal's `onClose` also leads here, and no disabled button stops that. Without this
    // check, closing during a compaction would send a dismissal as well.
    if (compact.isBusy) return;
    answer({ slug, taskId });
    dismissal.run({ slug, taskId, tokens });
  };
  return (
    <Modal
      open
      size="sm"
      title="This session is getting expensive"
      onClose={keepGoing}
      footer={
        <>
          <Button type="button" variant="ghost" size="sm" disabled={compact.isBusy} onClick={keepGoing}>
            Keep going
          </Button>
          <Button
            type="button"
            variant="primary"
            size="sm"
            disabled={compact.isBusy}
            onClick={() => compact.run({ slug, taskId, tokens })}
          >
            {compact.isBusy ? "Compacting…" : "Compact it"}
          </Button>
        </>
      }
    >
      <div className="flex flex-col gap-3 text-muted">
        <p className="wrap-anywhere">
          <span className="text-ink">{title}</span> is carrying{" "}
          <strong className="font-semibold text-warn">{`${tokenText(tokens)} tokens`}</strong> of context.
        </p>
        <p>
          {`Every turn re-sends all of it, so each reply costs about ${costMultiple(tokens)} times what it would in a fresh session. Compacting summarises the history and starts the count again.`}
        </p>
        <p>
          Keeping going is fine — you will not be asked again about this session until it has grown
          substantially further.
        </p>
      </div>
    </Modal>
  );
}
