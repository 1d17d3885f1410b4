/*
 * Shows the team's projects as a searchable list, and below it what joining the chosen one would
 * do. It keeps no state of its own: typing and clicking call `change`, and the new draft comes
 * back through `state`. The rows are filtered and ranked by `projectsToJoin`, while the summary
 * only words the verdict and the folder check that were worked out elsewhere.
 */
import { Badge } from "../../kit/badge.js";
import { classNames } from "../../kit/class-names.js";
import { counted } from "../../kit/counted.js";
import { Failure } from "../../kit/failure.js";
import { Input } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import { moveBetweenRows } from "../../kit/move-between-rows.js";
import { FailedCheck } from "./failed-check.js";
import {
  isDesignProject,
  lacksAddress,
  projectsToJoin,
  remoteUrlOf,
  type TeamProject,
} from "./team-projects.js";
import type { BrainStep } from "./use-brain-step.js";

export function JoinView({ state }: { state: BrainStep }) {
  const { draft, change, teamProjects, teamFailure } = state;
  // This is set only if no list has been loaded at all, so a failed reload leaves the earlier list
  // usable.
  if (teamFailure) {
    return <Failure>{teamFailure}</Failure>;
  }
  if (teamProjects.length === 0) return <p className="text-muted">No projects found in the cloud.</p>;
  return (
    <div className="flex flex-col gap-3">
      <Input
        type="search"
        value={draft.search}
        placeholder="Search projects..."
        aria-label="Search projects..."
        onChange={({ target }) => change({ search: target.value })}
      />
      <ProjectRows state={state} />
      <ChosenProject state={state} />
    </div>
  );
}

function ProjectRows({ state }: { state: BrainStep }) {
  const { draft, change, files, matched, teamProjects } = state;
  // The chosen folder's project comes first and projects that can't be cloned come last. The
  // others keep the order of the team's list.
  const shown = projectsToJoin(teamProjects, files, draft.search);
  // The team has at least one project here, because `JoinView` has returned otherwise. An empty
  // result is therefore due to the search.
  if (shown.length === 0) {
    return <p className="text-muted wrap-anywhere">{`No projects match "${draft.search.trim()}".`}</p>;
  }
  // The Tab key stops only once in the whole list, because there can be many projects.
  const stop = shown.find(({ slug }) => slug === draft.slug) ?? shown[0];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the rows inside handle the keys.
    <div
      onKeyDown={moveBetweenRows}
      className="max-h-64 overflow-y-auto rounded-card border border-hairline p-1.5"
    >
      {shown.map((project) => (
        <ProjectRow
          key={project.slug}
          project={project}
          isChosen={project.slug === draft.slug}
          isStop={project === stop}
          isMatch={project === matched}
          hasNoAddress={lacksAddress(project, files)}
          onChoose={() => change({ slug: project.slug })}
        />
      ))}
    </div>
  );
}

interface ProjectRowProps {
  project: TeamProject;
  isChosen: boolean;
  /**
   * Whether the Tab key stops at this row. That is the chosen row, or the first one if the search
   * hides the chosen one or nothing is chosen, so this can be true while `isChosen` is false.
   */
  isStop: boolean;
  /**
   * Whether the project's repository is in the folder from step 1. The user may still choose
   * another row.
   */
  isMatch: boolean;
  hasNoAddress: boolean;
  onChoose: () => void;
}

function ProjectRow({ project, isChosen, isStop, isMatch, hasNoAddress, onChoose }: ProjectRowProps) {
  // The card count is shown only if it is a number. Zero is a number, so it appears, while a
  // missing count leaves no gap.
  const { name, slug, active_cards: cards } = project;
  return (
    <button
      type="button"
      data-row=""
      tabIndex={isStop ? 0 : -1}
      aria-pressed={isChosen}
      onClick={onChoose}
      className={classNames(
        "focus-inset flex min-h-9 w-full items-center gap-3 rounded-control px-2.5 py-1.5 text-left transition-colors",
        isChosen ? "bg-accent-soft" : "hover:bg-surface-2",
      )}
    >
      <span className="flex min-w-0 flex-1 flex-wrap items-baseline gap-x-2">
        <span className="font-medium wrap-anywhere">{name}</span>
        <span className="font-mono text-label text-muted wrap-anywhere">{slug}</span>
      </span>
      {isMatch && <Badge tone="accent">Matches this folder</Badge>}
      {hasNoAddress && <span className="shrink-0 text-label text-muted">No repository URL</span>}
      {typeof cards === "number" && (
        <span className="digits shrink-0 text-label text-muted">{counted(cards, "active card")}</span>
      )}
    </button>
  );
}

/** Shows what joining the chosen project will do, or why it can't be joined. */
function ChosenProject({ state }: { state: BrainStep }) {
  const { chosen, files, verdict, localFailure, target } = state;
  // The draft holds only a slug, so nothing is chosen until that slug is found among the team's
  // projects.
  if (!chosen) return null;
  // Must come before the spinner. The verdict stays null after a failed local check, so the
  // spinner would otherwise run on with no way to try again.
  if (localFailure) return <FailedCheck error={localFailure.error} onAgain={localFailure.again} />;
  // No verdict yet means that it is still unknown what this machine has.
  if (!verdict) return <Spinner />;

  // The project already has a folder here, so the clone path and its check no longer matter. Both
  // are hidden, and the message is muted because the project can simply be opened.
  const isElsewhere = !verdict.ok && verdict.reason === "elsewhere";
  // While the check runs, the verdict is already `targetUnchecked`, whose message says that the
  // check failed. The message below is therefore held back until `isChecking` is false, and for
  // `/code/shop` the user sees only "Checking /code/shop…".
  const check = isElsewhere ? null : target?.check;
  return (
    <div aria-live="polite" className="flex flex-col gap-2 wrap-anywhere">
      {target && !isElsewhere && <p>{`Clone into ${target.path}`}</p>}
      {target && check?.isChecking && <p className="text-muted">{`Checking ${target.path}…`}</p>}
      {!verdict.ok && !check?.isChecking && (
        <p className={isElsewhere ? "text-muted" : "text-blocked"}>{verdict.message}</p>
      )}
      {check?.error ? <FailedCheck error={check.error} onAgain={check.again} /> : null}
      {verdict.ok && verdict.reconnectsBrowseOnly && (
        <p className="text-muted">
          You joined this project browse-only. Joining now connects it to this folder and keeps its settings.
        </p>
      )}
      {isDesignProject(chosen) && verdict.ok && files?.kind !== "browseOnly" && (
        <p className="text-muted">
          {`${chosen.name} works in a folder the app keeps on this machine. Your step 1 choice is not used.`}
        </p>
      )}
      {verdict.ok && files?.kind === "existing" && !isDesignProject(chosen) && !remoteUrlOf(chosen) && (
        <p className="text-warn">
          This project has no git remote on Voxbury, so the app cannot confirm the folder is this project's
          repository. Joining writes the project's brain files into it.
        </p>
      )}
    </div>
  );
}
