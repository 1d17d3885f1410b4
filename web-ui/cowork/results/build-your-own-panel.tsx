/*
 * Shows the chip an agent is drafting and lets the user try it and submit it for review.
 * `BuildYourOwnPanel` polls the draft package and passes it to `Draft`, which shows the test form,
 * the test runs and the submission. Testing and submitting each run under a key that contains the
 * item's id, and that key also drives the busy state of the button. Afterwards they invalidate the
 * cached package, so the panel gets its new state by reading the draft again, not from the answer
 * of the call.
 */
import { useEffect } from "react";
import type { DraftState, DraftTestRun } from "../../../common/cowork/build-your-own.js";
import { toolDisplayLabel } from "../../../common/tool-display-label.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { largeAnswer, longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useCardStatuses } from "../../shell/cowork/cowork-cards.js";
import { COWORK_POLL_MS, refreshCowork, useCoworkItems } from "../../shell/cowork/cowork-items.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { forgetSentText, useTypedText } from "../../shell/unsent-text.js";
import { openCoworkItem } from "../../shell/window-events.js";
import { leftOutText, submitObstacle, testRunLabel } from "./test-run-texts.js";

const POLL_MS = 15_000;
const NONE: readonly string[] = [];
/**
 * Must equal the sentence that `errorSentence` returns, including the period, because `submit`
 * compares the two exactly.
 */
const ALREADY = "Already submitted.";

const refreshPackage = (itemId: string) => void pageCache.coworker.draftPackage.invalidate({ itemId });

interface BuildYourOwnPanelProps {
  itemId: string;
  /** The state of the agent that drafts the chip. */
  agentState: string | undefined;
}

/**
 * Shows the chip that an agent is drafting, so that the user can test it and send it for review. Part of the rail next
 * to the agent's session.
 */
export function BuildYourOwnPanel({ itemId, agentState }: BuildYourOwnPanelProps) {
  // Without retries, a failed read shows its error at once instead of after several more attempts.
  const query = rpc.coworker.draftPackage.useQuery(
    { itemId },
    { trpc: largeAnswer, refetchInterval: POLL_MS, retry: false },
  );
  const { data: draft, error } = query;
  const testIds = draft?.testRuns.map((run) => run.itemId) ?? NONE;
  // Only tests found among the loaded items are watched for a status. The list of test runs comes
  // from the draft itself, so a run without a loaded item is still shown.
  const tests = useCoworkItems().data?.filter(({ id }) => testIds.includes(id)) ?? [];
  const statuses = useCardStatuses(tests, COWORK_POLL_MS);
  // Read the draft again when an agent changes its state, because one that has just stopped has probably changed the
  // draft.
  const states = JSON.stringify([
    agentState,
    Object.values(statuses).map(({ sessionState }) => sessionState),
  ]);
  // `states` is a string so that the effect compares content. An array would be new on each render
  // and would refresh every time. For example, `["running",["idle"]]` becoming
  // `["running",["running"]]` triggers one refresh.
  useEffect(() => {
    if (states) refreshPackage(itemId);
  }, [states, itemId]);
  // Shows nothing until the first read ends. If a later read fails, the draft loaded earlier stays
  // on screen, because the error is shown only when there is no draft.
  if (!draft && !error) return null;
  return (
    <section aria-labelledby="your-chip" className="flex flex-col gap-3">
      <h3 id="your-chip" className="font-semibold wrap-anywhere">
        {draft?.ok ? draft.pkg.label : "Your chip"}
      </h3>
      {draft ? <Draft itemId={itemId} draft={draft} /> : <Failure>{errorSentence(error)}</Failure>}
    </section>
  );
}

/**
 * A draft that isn't `ok` shows its problem instead of the tools and the test form, and it can't
 * be submitted. Its earlier test runs stay listed.
 */
function Draft({ itemId, draft }: { itemId: string; draft: DraftState }) {
  return (
    <>
      {draft.ok ? (
        <>
          <p className="text-label text-muted">
            {draft.pkg.tools?.map(toolDisplayLabel).join(", ") || "No tools"}
          </p>
          <TestForm itemId={itemId} />
        </>
      ) : (
        <p className="text-muted">{draft.problem}</p>
      )}
      {draft.testRuns.length > 0 && (
        <ul className="flex flex-col gap-2">
          {draft.testRuns.map((run) => (
            <TestRun key={run.itemId} run={run} />
          ))}
        </ul>
      )}
      {draft.ok && <Submission itemId={itemId} draft={draft} />}
    </>
  );
}

function TestForm({ itemId }: { itemId: string }) {
  // One key serves both the typed text and the lock on the running call, so each item keeps its
  // own request.
  const textKey = `draft test ${itemId}`;
  const [request, type] = useTypedText(textKey, "");
  const isBusy = useIsUnderWay(textKey);
  const test = () =>
    runOnceAtATime(textKey, async () => {
      try {
        await server.coworker.testDraftChip.mutate({ itemId, request: request.trim() }, longCall);
        // Runs only after the server has accepted the test, so a failed start leaves the text in
        // place for another try. It gets the text as typed, although the server got it trimmed.
        forgetSentText(textKey, request);
        // Both refreshes are needed: the package lists the new run, and the items let the panel
        // watch the status of its agent.
        void refreshCowork();
        refreshPackage(itemId);
      } catch (error) {
        showToast(errorSentence(error, "Couldn't start the test"), "error");
      }
    });
  return (
    <div className="flex flex-col gap-2">
      <Field label="Test request">
        <Textarea
          rows={3}
          placeholder="A request to try it on, with made-up details"
          value={request}
          onChange={({ target }) => type(target.value)}
        />
      </Field>
      <Button type="button" size="sm" disabled={isBusy || !request.trim()} onClick={() => void test()}>
        {isBusy && <Spinner />}
        Test it
      </Button>
    </div>
  );
}

function TestRun({ run }: { run: DraftTestRun }) {
  const leftOut = leftOutText(run);
  return (
    <li className="flex flex-col gap-1">
      <button
        type="button"
        className="flex min-w-0 flex-col rounded-control border border-hairline p-2 text-start hover:bg-accent-soft"
        onClick={() => openCoworkItem(run.itemId)}
      >
        <span className="line-clamp-2 wrap-anywhere">{run.request || run.title}</span>
        <span className="text-label text-faint">{testRunLabel(run)}</span>
      </button>
      {run.folderGone && (
        <p className="text-label text-muted">
          Its folder was removed when it was finished, so it can't be sent. Run another test.
        </p>
      )}
      {leftOut && <p className="text-label wrap-anywhere text-muted">Not sent with it: {leftOut}</p>}
    </li>
  );
}

function Submission({ itemId, draft }: { itemId: string; draft: DraftState }) {
  const name = `draft submission ${itemId}`;
  const isBusy = useIsUnderWay(name);
  const obstacle = submitObstacle(draft);
  // A draft without a review leaves all three undefined, so no review text is shown above the
  // button.
  const { status, note, publishedVersion } = draft.review ?? {};
  // This return has to stay below `useIsUnderWay`, because hooks must run in the same order on
  // each render.
  if (status === "submitted") {
    return <p className="text-muted">Sent to your organization's admins for review.</p>;
  }
  const submit = () =>
    runOnceAtATime(name, async () => {
      try {
        await server.coworker.submitDraftChip.mutate({ itemId }, longCall);
      } catch (error) {
        const sentence = errorSentence(error, "Couldn't send the chip for review");
        // A chip that has already been submitted is no failure for the user, so no message
        // appears, and the refresh below fetches the current review state.
        if (sentence !== ALREADY) showToast(sentence, "error", { sticky: true, key: name });
      }
      // Stands after the `catch`, so it runs whether or not the call succeeded.
      refreshPackage(itemId);
    });
  // The published version and the review status are independent. With version 2 published and a
  // later draft rejected without a note, both "Published as version 2." and "Sent back: without a
  // reason." appear above the button.
  return (
    <div className="flex flex-col gap-1">
      {publishedVersion != null && (
        <p className="text-muted">{`Published as version ${publishedVersion}.`}</p>
      )}
      {status === "rejected" && (
        <p className="text-warn whitespace-pre-line wrap-anywhere">{`Sent back: ${note || "without a reason."}`}</p>
      )}
      <Button
        type="button"
        size="sm"
        variant="primary"
        disabled={isBusy || obstacle !== null}
        onClick={() => void submit()}
      >
        {isBusy && <Spinner />}
        Submit for review
      </Button>
      {obstacle && <p className="text-label text-faint">{obstacle}</p>}
    </div>
  );
}
