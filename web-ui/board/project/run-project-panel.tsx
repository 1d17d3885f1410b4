/*
 * Lets the user pick a branch, run the project's dev server on it and follow the output.
 * RunProjectPanel combines the branches, the card titles and the current run; `start` and `stop`
 * go through useProjectRun, whose `isActive` swaps Run for Stop and locks the branch field.
 * RunState shows how the run is going, and Log prints its lines and keeps the newest in view.
 */
import { useLayoutEffect, useRef, useState } from "react";
import { taskIdFromLabel } from "../../../common/worktree-label.js";
import { Button } from "../../kit/button.js";
import { ExternalLink } from "../../kit/external-link.js";
import { Field } from "../../kit/field.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { emptyListText } from "../../kit/read-failure.js";
import { rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { StatusDot } from "../../kit/status-dot.js";
import { useCardLists } from "../../shell/cards/card-lists.js";
import { whyNoBranches } from "../../shell/cards/repo-branches.js";
import { type ShownRun, useProjectRun } from "./use-project-run.js";

export interface RunProjectPanelProps {
  slug: string;
  open: boolean;
  onClose: () => void;
}

/** Starts the project's dev server on any branch, and opens it. Closing the panel doesn't stop the server. */
export function RunProjectPanel({ slug, open, onClose }: RunProjectPanelProps) {
  // `open` holds this query and the next one back, so a closed panel that is still rendered asks
  // for nothing.
  const branches = rpc.project.branches.useQuery({ slug }, { enabled: open });
  const shape = rpc.project.repoShape.useQuery({ slug }, { enabled: open }).data;
  const { cards } = useCardLists(open ? slug : null);
  // Empty until the cards have loaded. Branches are offered without titles until then, and the
  // titles appear on a later render.
  const titles = new Map(cards?.map(({ id, title }) => [id, title]));
  // Null means that the user has not chosen, so the default can still follow the branches when
  // they arrive.
  const [picked, setPicked] = useState<string | null>(null);
  const { run, isActive, isBusy, start, stop } = useProjectRun(slug, open);
  const offered = branches.data?.branches ?? [];
  // The current branch becomes the default only if it is among those offered. Otherwise this is
  // null, and Run stays disabled until the user picks one.
  const current = offered.find(({ name }) => name === branches.data?.current)?.name ?? null;
  const branch = picked ?? current;
  // A text here replaces the branch field and hides Run. It doesn't hide Stop, because `isActive`
  // is tested first, so a running server can still be stopped.
  const why = whyNoBranches(shape, branches.data?.branches, "run it");
  // While a run is active, the field shows the run's branch and not the picked one: with "main" as
  // the default and a server running on "fix", it shows "fix". Once the run is over, it returns to
  // the user's choice.
  return (
    <Modal
      open={open}
      size="lg"
      title="Run Project"
      onClose={onClose}
      footer={
        <>
          <Button type="button" variant="ghost" onClick={onClose}>
            Close
          </Button>
          {isActive ? (
            <Button type="button" disabled={isBusy} onClick={stop}>
              Stop
            </Button>
          ) : (
            !why && (
              <Button
                type="button"
                variant="primary"
                disabled={!branch || isBusy}
                onClick={() => branch && start(branch)}
              >
                <Icon name="play" />
                Run
              </Button>
            )
          )}
        </>
      }
    >
      <div className="flex flex-col gap-4">
        {why ? (
          <p className="note-width">{why}</p>
        ) : (
          <Field
            label="Branch"
            hint="Runs in a dedicated copy of the repo, so your working directory is untouched."
          >
            <SearchableSelect
              value={(isActive && run?.branch) || branch}
              options={offered.map(({ name, isRemote }) => {
                // A local branch gets the title of the card whose id is in its name. Without a
                // matching card, the property is left out altogether instead of being set to
                // undefined.
                const secondary = isRemote ? "remote" : titles.get(taskIdFromLabel(name));
                return { value: name, label: name, ...(secondary && { secondary }) };
              })}
              placeholder="Pick a branch"
              emptyLabel={emptyListText(branches, "No branches found")}
              loading={branches.isPending}
              clearable={false}
              disabled={isActive || isBusy}
              onChange={setPicked}
            />
          </Field>
        )}
        {run && <RunState run={run} isActive={isActive} />}
      </div>
    </Modal>
  );
}

/**
 * The blocks don't exclude each other: a failed run shows its error and, below it, the command and
 * the output that led there. The command and the output are kept for a stopped run too.
 */
function RunState({ run, isActive }: { run: ShownRun; isActive: boolean }) {
  const { status, url, command, log, error } = run;
  return (
    <>
      {status === "failed" && error && (
        <p
          role="alert"
          className="rounded-control border border-blocked/40 bg-blocked/10 px-3 py-2 wrap-anywhere"
        >
          {error}
        </p>
      )}
      {isActive && (
        <p className="flex flex-wrap items-center gap-x-2 gap-y-1">
          <Spinner />
          {activeText(run)}
          {url && (
            <ExternalLink
              href={url}
              title={url}
              className="min-w-0 truncate text-accent underline underline-offset-2 hover:no-underline"
            >
              {url}
            </ExternalLink>
          )}
        </p>
      )}
      {status === "stopped" && (
        <p className="flex items-center gap-2 text-muted">
          <StatusDot tone="neutral" />
          Stopped
        </p>
      )}
      {(command || log.length > 0) && (
        <div className="flex flex-col gap-2 font-mono text-label">
          {command && <p className="wrap-anywhere">{`$ ${command}`}</p>}
          {log.length > 0 && <Log lines={log} />}
        </div>
      )}
    </>
  );
}

/**
 * Meant for active runs only, since any status other than "installing" is described as running or
 * starting. The URL makes the difference between those two.
 */
function activeText({ status, url }: ShownRun): string {
  if (status === "installing") return "Installing dependencies…";
  return url ? "Running" : "Starting, waiting for a URL…";
}

/** Scrolls to each new line, unless the user has scrolled up. */
function Log({ lines }: { lines: readonly string[] }) {
  const box = useRef<HTMLElement>(null);
  // A ref and not state, because scrolling should not render the log again. It starts as true, so
  // the first output is scrolled to its end.
  const isAtEnd = useRef(true);
  // Runs after the new lines are in the page but before they are painted, so the log doesn't
  // visibly jump. It relies on the position noted at the last scroll: measured here, the added
  // lines would already count as distance from the end, and following would stop.
  useLayoutEffect(() => {
    const element = box.current;
    if (element && isAtEnd.current && lines.length > 0) element.scrollTop = element.scrollHeight;
  }, [lines]);
  return (
    <section
      ref={box}
      aria-label="Output"
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls it.
      tabIndex={0}
      onScroll={({ currentTarget: { scrollTop, scrollHeight, clientHeight } }) => {
        // Measures the pixels left below the visible part. With a height of 600, of which 240 are
        // visible, a scroll position of 355 leaves 5 and counts as the end, while 300 leaves 60
        // and stops the following. The margin absorbs fractional positions.
        isAtEnd.current = scrollHeight - clientHeight - scrollTop < 8;
      }}
      className="max-h-60 overflow-y-auto rounded-control border border-hairline bg-bg px-3 py-2 whitespace-pre-wrap text-muted wrap-anywhere"
    >
      {lines.join("\n")}
    </section>
  );
}
