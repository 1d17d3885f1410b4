/*
 * Shows the plan that a session is working from, with its checklist progress and its text. The
 * panel asks the server for the plan again and again, and picks one of several states from the
 * answer: no folder, failed, loading, no plan, or the plan itself. A plan in the repository can be
 * opened in the editor, while one from plan mode's folder can first be copied into the repository
 * and is then opened there. The progress texts and bars all work from the same pair of numbers,
 * the steps done and the steps in total.
 */
import { skipToken } from "@tanstack/react-query";
import type { FocusSession } from "../../../../common/records/focus-session.js";
import { Button } from "../../../kit/button.js";
import { classNames } from "../../../kit/class-names.js";
import { counted } from "../../../kit/counted.js";
import { Failure } from "../../../kit/failure.js";
import { Spinner } from "../../../kit/loading.js";
import { MarkdownBlock } from "../../../kit/markdown-block.js";
import { useReadFailure } from "../../../kit/read-failure.js";
import { type RpcOutputs, rpc } from "../../../kit/rpc.js";
import { showToast } from "../../../kit/toast-store.js";
import { useAction } from "../../../kit/use-action.js";
import { pageCache } from "../../../shell/page-cache.js";
import type { EditorAccess } from "../../editor/editor-access.js";
import { fileNameOf } from "../../model/tab-keys.js";

/**
 * The plan file can change on disk while the agent works, so the panel reads it again every 4
 * seconds, and also when the window gets focus.
 */
const POLL_MS = 4_000;
const NO_PLAN =
  "No plan yet. When Claude reads, writes or edits a plan in docs/superpowers/plans, docs/plans or plan mode's " +
  "folder, it shows here with its progress.";

/**
 * Derived from the server's answer, so that a change to the call shows up here as a type error.
 * The null that stands for "no plan" is taken out, because that case is handled before a plan is
 * passed on.
 */
type Plan = NonNullable<RpcOutputs["focus"]["files"]["plan"]>;
type Steps = Pick<NonNullable<Plan["progress"]>, "done" | "total">;

export function PlanPanel({ session, editor }: { session: FocusSession; editor: EditorAccess }) {
  const { id: sessionId, workingProjectDir } = session;
  // Without a working folder the query is skipped, not left out, because hooks have to run in the
  // same order on every render. The early returns therefore all come after the hooks.
  const plan = rpc.focus.files.plan.useQuery(workingProjectDir ? { sessionId } : skipToken, {
    refetchInterval: POLL_MS,
    refetchOnWindowFocus: true,
  });
  const failure = useReadFailure(plan);
  // Has to come before the loading check: a skipped query has no data, so the spinner would
  // otherwise turn until a folder was picked.
  if (!workingProjectDir) return <p className="px-3 py-4 text-muted">Pick a working folder first.</p>;
  // Show the error instead of an earlier "no plan yet", which may be wrong by now.
  if (!plan.data && failure) return <Failure className="px-3 py-4">{failure}</Failure>;
  // Undefined means that no answer has arrived yet, while null is an answer that says there is no
  // plan. The strict comparison keeps the two apart. Once a plan has been read, a later failed
  // read doesn't hide it, because the failure is shown only when there is no plan to show.
  if (plan.data === undefined) return <Spinner className="m-4" />;
  if (!plan.data) return <p className="px-3 py-4 text-muted">{NO_PLAN}</p>;
  return <ShownPlan sessionId={sessionId} plan={plan.data} editor={editor} />;
}

/**
 * A total of 0 has to be handled first, because 0 done of 0 would also pass the equality check and
 * read as all done. With 2 done of 5, the last branch is used.
 */
export function stepsText({ done, total }: Steps): string {
  if (total === 0) return "No checklist steps";
  const steps = counted(total, "step");
  return done === total ? `All ${steps} done` : `${done} of ${steps} done`;
}

interface ShownPlanProps {
  sessionId: string;
  plan: Plan;
  editor: EditorAccess;
}

function ShownPlan({ sessionId, plan, editor }: ShownPlanProps) {
  const { ref, text, progress } = plan;
  // Two callbacks follow a successful copy. This one reports the new path and invalidates the
  // session's specs, so that the list there is read again and can include the copy. The one given
  // to `run` by the button opens the copy in the editor.
  const copy = useAction(rpc.focus.files.copyPlan, {
    onDone: ({ rel }) => {
      showToast(`Copied the plan to ${rel}.`, "success");
      return pageCache.focus.files.specs.invalidate({ sessionId });
    },
  });
  // Also tells the type checker which shape `ref` has: a repository plan carries a path in `rel`,
  // the other kind just a `name`.
  const isOwn = ref.kind === "repo";
  return (
    <>
      <header className="flex flex-col gap-2 border-b border-hairline p-3">
        <h4 className="font-semibold wrap-anywhere">
          {progress?.title || (isOwn ? fileNameOf(ref.rel) : ref.name)}
        </h4>
        <p className="font-mono text-label text-muted wrap-anywhere">
          {isOwn ? ref.rel : `Plan mode, ~/.claude/plans/${ref.name}`}
        </p>
        {progress && <p className="text-label">{stepsText(progress)}</p>}
        {progress && <ProgressBar {...progress} />}
        {isOwn ? (
          <Button type="button" size="sm" onClick={() => editor.openAt(ref.rel, 1)} className="self-start">
            Open in editor
          </Button>
        ) : (
          <Button
            type="button"
            size="sm"
            title="Copy the plan into the repository, where it can be reviewed and committed"
            disabled={copy.isBusy || text === null}
            onClick={() => copy.run({ sessionId, name: ref.name }, ({ rel }) => editor.openAt(rel, 1))}
            className="self-start"
          >
            Copy into docs/superpowers/plans
          </Button>
        )}
      </header>
      <div className="flex flex-col gap-3 p-3">
        {text === null && <p className="text-warn">The plan file is gone.</p>}
        {progress && progress.tasks.length > 0 && (
          <ul className="flex flex-col gap-2">
            {progress.tasks.map((task, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two tasks can have the same heading.
              <li key={`${index} ${task.heading}`} className="flex flex-col gap-1">
                <span className="flex gap-2">
                  <span
                    className={classNames(
                      "min-w-0 flex-1 wrap-anywhere",
                      task.done === task.total && "text-muted line-through",
                    )}
                  >
                    {task.heading}
                  </span>
                  <span className="digits font-mono text-label">
                    {task.done}/{task.total}
                  </span>
                </span>
                <ProgressBar {...task} />
              </li>
            ))}
          </ul>
        )}
        {text !== null && <MarkdownBlock text={text} />}
      </div>
    </>
  );
}

/**
 * Draws nothing for a total of 0, which would otherwise give 0 / 0 and a width of NaN%.
 */
function ProgressBar({ done, total }: Steps) {
  if (total === 0) return null;
  // Rounded for the width and for screen readers: 2 of 3 gives 67. The colour compares the counts
  // instead, because 299 of 300 also rounds to 100 although a step is still open.
  const percent = Math.round((done / total) * 100);
  return (
    <div
      role="progressbar"
      aria-label="Steps done"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      className="h-1.5 overflow-hidden rounded-pill bg-surface-2"
    >
      <div
        style={{ width: `${percent}%` }}
        className={classNames("h-full transition-[width]", done === total ? "bg-running" : "bg-review")}
      />
    </div>
  );
}
