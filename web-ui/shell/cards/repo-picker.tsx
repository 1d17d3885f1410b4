/*
 * Lets the user pick the repositories in which a card works, and for each picked one the branch it
 * starts from. The selection and the branches belong to the caller: clicks only report new values
 * through callbacks, and the new props then change what shows. The server supplies the project's
 * shape and, on request, a suggestion based on the prompt. The picker itself keeps only the
 * suggestion's reasoning and the selection at the time of asking.
 */
import { type Ref, useId, useRef, useState } from "react";
import { ownValue } from "../../../common/json.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { HelpTip } from "../../kit/help-tip.js";
import { Spinner } from "../../kit/loading.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { showToast } from "../../kit/toast-store.js";
import { toggled } from "../../kit/toggled.js";
import { useAction } from "../../kit/use-action.js";
import { type BaseRefs, branchChoice, type ProjectShape, withBranch } from "./repo-branches.js";

/**
 * One minute. A picker that is mounted again within it uses the cached shape without asking the
 * server.
 */
const FRESH_MS = 60_000;

export interface RepoPickerProps {
  slug: string;
  /** The selected repositories, in the order in which the user selected them. */
  value: readonly string[];
  /**
   * Gets the whole new selection, not just the repository that was clicked.
   */
  onChange: (repos: string[]) => void;
  /** The card's prompt, if an agent may select the repositories by it. */
  prompt?: string;
  className?: string;
  /**
   * Deselecting a repository calls only `onChange`, so the picker leaves that repository's entry
   * here as it was.
   */
  baseRefs?: BaseRefs;
  /** Missing if the user can't choose the base branches here. */
  onBaseRefsChange?: (baseRefs: BaseRefs) => void;
  /** Points to the first repository's button, so that the caller can focus it. */
  first?: Ref<HTMLButtonElement> | undefined;
}

/**
 * Selects the repositories of a project's folder in which a card works. Shows nothing if the project is a single
 * repository.
 */
export function RepoPicker(props: RepoPickerProps) {
  const { slug, value, onChange, prompt, className, baseRefs = {}, onBaseRefsChange, first } = props;
  const labelId = useId();
  const shape = rpc.project.repoShape.useQuery({ slug }, { staleTime: FRESH_MS }).data;
  const [reasoning, setReasoning] = useState<string | null>(null);
  // The selection for which a suggestion was requested. It is a ref because it is only compared
  // later and never shown, so changing it needs no render.
  const asked = useRef(value);
  const suggest = useAction(rpc.project.suggestRepos, {
    trpc: longCall,
    // `value` and `prompt` come from the render that created this callback, so the check relies on
    // `useAction` calling the latest one. If the user asked with `api` selected and then added
    // `web`, "api,web" differs from "api" and the suggestion is dropped. Order counts too:
    // "web,api" is not "api,web".
    onDone: (suggestion) => {
      // Ignore the suggestion if the user has emptied the form, or has selected repositories in the meantime.
      if (!prompt?.trim() || value.join() !== asked.current.join()) return;
      // Replaces the selection instead of adding to it. An empty suggestion therefore clears it,
      // and the toast below then gives the reason.
      onChange(suggestion.repos);
      setReasoning(suggestion.reasoning);
      if (suggestion.repos.length === 0) showToast(suggestion.reasoning, "warn");
    },
    onFailed: (error) => showToast(`Could not work out the repositories: ${errorSentence(error)}`, "error"),
  });
  // Must stay below the hooks, because React needs the same hooks in every render. While the shape
  // is loading it is undefined, so nothing shows then either.
  if (shape?.kind !== "multi") return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a legend can't share its line with a button.
    <div
      role="group"
      aria-labelledby={labelId}
      className={classNames("flex min-w-0 flex-col gap-2", className)}
    >
      <div className="flex min-h-7 items-center gap-1.5">
        <span id={labelId} className="text-label font-medium text-muted">
          Repositories
        </span>
        <HelpTip text="This project folder holds several repositories. Each one you pick gets its own worktree, cut from the branch shown beside it, and each is merged back onto that same branch when the card completes." />
        {prompt !== undefined && (
          <Button
            type="button"
            size="sm"
            className="ml-auto"
            disabled={!prompt.trim() || suggest.isBusy}
            onClick={() => {
              // Must be set anew for each request. With the selection from an earlier request,
              // `onDone` would drop a suggestion although the user has changed nothing since
              // asking.
              asked.current = value;
              suggest.run({ slug, prompt });
            }}
          >
            {suggest.isBusy && <Spinner />}
            {suggest.isBusy ? "Reading the task…" : "Suggest from the task"}
          </Button>
        )}
      </div>
      <div className="flex flex-wrap gap-1.5">
        {shape.repos.map((repo, index) => (
          <RepoChip
            key={repo}
            ref={index === 0 ? first : undefined}
            name={repo}
            isChosen={value.includes(repo)}
            onClick={() => onChange(toggled(value, repo))}
          />
        ))}
      </div>
      {onBaseRefsChange &&
        value.map((repo) => (
          <BranchRow key={repo} shape={shape} repo={repo} baseRefs={baseRefs} onChange={onBaseRefsChange} />
        ))}
      <p className={classNames("text-label", value.length === 0 ? "text-warn" : "text-faint")}>
        {value.length === 0
          ? "Pick at least one — an isolated card cannot start without knowing which repository it works in."
          : `${value.length} selected. Each gets its own worktree, cut from the branch shown beside it and merged back there on completion.`}
      </p>
      {reasoning && <p className="text-label text-muted wrap-anywhere">{`Suggested: ${reasoning}`}</p>}
    </div>
  );
}

interface RepoChipProps {
  ref?: Ref<HTMLButtonElement> | undefined;
  name: string;
  isChosen: boolean;
  onClick: () => void;
}

/**
 * A toggle button: `aria-pressed` tells screen readers what the colors show. The name can be cut
 * off at the maximum width, so the tooltip repeats it in full.
 */
function RepoChip({ ref, name, isChosen, onClick }: RepoChipProps) {
  return (
    <button
      ref={ref}
      type="button"
      aria-pressed={isChosen}
      title={name}
      onClick={onClick}
      className={classNames(
        "min-h-7 max-w-64 truncate rounded-pill border px-3 text-label transition-colors",
        isChosen
          ? "border-accent/60 bg-accent-soft text-ink"
          : "border-hairline-strong text-muted hover:bg-surface-2 hover:text-ink",
      )}
    >
      {name}
    </button>
  );
}

interface BranchRowProps {
  shape: ProjectShape;
  repo: string;
  baseRefs: BaseRefs;
  onChange: (baseRefs: BaseRefs) => void;
}

/**
 * Keeps no choice of its own. `withBranch` builds the new record for all repositories, and the row
 * shows the new branch once the caller passes that record back as `baseRefs`.
 */
function BranchRow({ shape, repo, baseRefs, onChange }: BranchRowProps) {
  const { value, options, note } = branchChoice(shape, repo, baseRefs);
  // The select stays usable after such a failure, because `branchChoice` offers at least the usual
  // branch, which is "main" if nothing else is known.
  const failure = ownValue(shape.branches, repo)?.failure;
  return (
    <div className="grid grid-cols-[minmax(0,1fr)_minmax(0,1.4fr)_7.5rem] items-center gap-3">
      <span className="truncate font-mono text-label" title={repo}>
        {repo}
      </span>
      <Select
        aria-label={`Base branch of ${repo}`}
        value={value}
        onChange={(event) => onChange(withBranch(shape, baseRefs, repo, event.target.value))}
      >
        {optionsOf(options)}
      </Select>
      <span className="text-label text-faint">{note}</span>
      <Failure className="col-span-3 text-label">
        {failure && `Its branches could not be read: ${failure}`}
      </Failure>
    </div>
  );
}
