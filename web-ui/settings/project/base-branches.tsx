/*
 * Lets the user choose the branches that new cards start from. The shape of the project's folder
 * decides the form: one select for a single repository, or one per repository for a folder with
 * several. Both forms keep the choice in a draft under the project's id and send nothing until the
 * save button runs their mutation, which goes through `draft.save`. In both, an empty text means
 * that no branch is set, and the select then shows the repository's current branch.
 */
import { useMutation } from "@tanstack/react-query";
import { type ReactNode, useId } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field, type FieldProps } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark, type UnsavedMarkProps } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { showToast } from "../../kit/toast-store.js";
import { ReadState } from "../../shell/read-state.js";
import type { ProjectGroupProps } from "./groups.js";
import { useProjectChange } from "./project-changes.js";

/**
 * Within a minute of a read, showing these settings again uses the cached shape and branches
 * instead of asking the server.
 */
const FRESH = { staleTime: 60_000 };

/** Sets the branches that new cards of a project start from. Shows nothing for a project without a repository. */
export function BaseBranches({ project }: ProjectGroupProps) {
  const query = rpc.project.repoShape.useQuery({ slug: project.id }, FRESH);
  const { data: shape, errorUpdateCount } = query;
  // A first read in progress shows nothing. The error count doesn't go back to zero when another
  // attempt starts, so once a read has failed, `ReadState` stays in place during the retries
  // instead of flickering away.
  if (!shape) return errorUpdateCount > 0 && <ReadState query={query}>{() => null}</ReadState>;
  if (shape.kind === "single") return <OneRepository project={project} />;
  // Any other kind gives `false`, which React renders as nothing.
  return shape.kind === "multi" && <SeveralRepositories projectId={project.id} shape={shape} />;
}

const branchDrafts = new DraftKind<{ baseRef: string }>("base-branch");

/**
 * Offers local branches only, because remote ones are filtered out of the listing. `ReadState`
 * wraps just the select, so the title, the explanation and the save button stay visible while the
 * branches load or fail to.
 */
function OneRepository({ project }: ProjectGroupProps) {
  const change = useProjectChange(project);
  const branches = rpc.project.branches.useQuery({ slug: project.id }, FRESH);
  const draft = useDraft(branchDrafts, project.id, { baseRef: project.cardDefaults?.baseRef ?? "" });
  const saving = useMutation({
    // The draft is flat, but the project's record nests the branch under `cardDefaults`. Both the
    // changes and the `began` values are therefore wrapped the same way, so that they keep
    // matching shapes.
    mutationFn: () =>
      draft.save((changes, began) => change({ cardDefaults: changes, began: { cardDefaults: began } })),
    onSuccess: () => showToast("Saved. New cards on this project start from this branch.", "success"),
    onError: (error) => showToast(errorSentence(error, "Could not save the base branch"), "error"),
  });
  return (
    <BranchForm
      title="Default base branch"
      text="New cards on this project start from this branch. Left unset, they start from whatever branch the repository is currently on."
      saveLabel="Save"
      draft={draft}
      isSaving={saving.isPending}
      onSave={() => saving.mutate()}
    >
      <ReadState query={branches}>
        {(listing) => (
          <BranchSelect
            label="Default base branch"
            isLabelHidden
            value={draft.value.baseRef}
            current={listing.checkedOut ?? undefined}
            branches={listing.branches.filter(({ isRemote }) => !isRemote).map(({ name }) => name)}
            onChange={(baseRef) => draft.change({ baseRef })}
          />
        )}
      </ReadState>
    </BranchForm>
  );
}

/** Unsaved base branches, by repository. An empty text stands for the repository's current branch. */
const refsDrafts = new DraftKind<Record<string, string>>("base-branches");

interface SeveralRepositoriesProps {
  projectId: string;
  shape: RpcOutputs["project"]["repoShape"];
}

/**
 * Each repository's value is read with `Object.hasOwn`, so a folder with a name like "constructor"
 * gives an empty text and not a function inherited from `Object.prototype`.
 */
function SeveralRepositories({ projectId, shape }: SeveralRepositoriesProps) {
  const cache = rpc.useUtils();
  // Gives every repository a key, so that each select has a starting value. The saved defaults are
  // spread later and win: repositories "api" and "web" with the defaults { api: "dev" } start as {
  // api: "dev", web: "" }.
  const unset = Object.fromEntries(shape.repos.map((repo) => [repo, ""]));
  const draft = useDraft(refsDrafts, projectId, { ...unset, ...shape.defaults });
  const saving = useMutation({
    mutationFn: () =>
      draft.save(async (_changes, _from, { value: repoBaseRefs, began }) => {
        // Sends the draft's whole map, unlike the form for one repository, which passes on only
        // the changes.
        await server.project.setRepoBaseRefs.mutate({ slug: projectId, repoBaseRefs, began });
        // Awaited inside the save, so the button keeps saying "Saving…" until the shape has been
        // read again and the new defaults have arrived.
        await cache.project.repoShape.invalidate();
      }),
    onSuccess: () => showToast("Saved. New cards on this project start from these branches.", "success"),
    onError: (error) => showToast(errorSentence(error, "Could not save the base branches"), "error"),
  });
  return (
    <BranchForm
      title="Base branch per repository"
      text="This project's folder holds several repositories. Each card starts from these branches unless it overrides one. Left unset, a repository starts from the branch it is currently on."
      saveLabel="Save base branches"
      draft={draft}
      isSaving={saving.isPending}
      onSave={() => saving.mutate()}
    >
      {shape.repos.map((repo) => (
        <BranchSelect
          key={repo}
          label={repo}
          value={Object.hasOwn(draft.value, repo) ? (draft.value[repo] ?? "") : ""}
          current={shape.branches[repo]?.current}
          branches={shape.branches[repo]?.branches ?? []}
          failure={shape.branches[repo]?.failure}
          onChange={(branch) => draft.change({ [repo]: branch })}
        />
      ))}
    </BranchForm>
  );
}

interface BranchFormProps {
  title: string;
  text: string;
  saveLabel: string;
  /**
   * The type that `UnsavedMark` expects, so the drafts of both forms fit. The form itself reads
   * only `isChanged`, to enable the button.
   */
  draft: UnsavedMarkProps<Record<string, string>>["draft"];
  isSaving: boolean;
  onSave: () => void;
  children: ReactNode;
}

function BranchForm(props: BranchFormProps) {
  const { title, text, saveLabel, draft, isSaving, onSave, children } = props;
  const id = useId();
  return (
    <section aria-labelledby={id} className="flex flex-col gap-3 rounded-card border border-hairline p-4">
      <div>
        <h5 id={id} className="font-medium">
          {title}
        </h5>
        <p className="mt-0.5 note-width text-label text-muted">{text}</p>
      </div>
      {children}
      <div className="flex flex-wrap items-center gap-3">
        <Button type="button" size="sm" disabled={!draft.isChanged || isSaving} onClick={onSave}>
          {isSaving ? "Saving…" : saveLabel}
        </Button>
        <UnsavedMark draft={draft} />
      </div>
    </section>
  );
}

interface BranchSelectProps extends Pick<FieldProps, "label" | "isLabelHidden"> {
  /** The chosen branch. Empty for the repository's current one. */
  value: string;
  /**
   * Undefined if the branch isn't known. The empty option then appears without a branch name.
   */
  current: string | undefined;
  branches: readonly string[];
  /** The reason why the branches couldn't be read. */
  failure?: string | undefined;
  /**
   * Receives an empty text when the user goes back to the current branch.
   */
  onChange: (branch: string) => void;
}

/**
 * With the value "old" and the branches ["main"], the options are the empty one, "old" and "main".
 * A failure adds an error and drops the current branch's name, but the select still works, so a
 * saved branch can be cleared even then.
 */
function BranchSelect(props: BranchSelectProps) {
  const { label, isLabelHidden, value, current, branches, failure, onChange } = props;
  // A saved branch stays in the list even if it no longer exists, because new cards would still start from it.
  const names = value && !branches.includes(value) ? [value, ...branches] : branches;
  return (
    <Field
      label={label}
      isLabelHidden={isLabelHidden}
      error={failure && `Its branches could not be read: ${failure}`}
    >
      <Select value={value} onChange={({ target }) => onChange(target.value)}>
        <option value="">
          {current && !failure ? `Its current branch (${current})` : "Its current branch"}
        </option>
        {names.map((name) => (
          <option key={name} value={name}>
            {name}
          </option>
        ))}
      </Select>
    </Field>
  );
}
