/*
 * Shows where a site's source is, and turns into a small form to edit it. Whether the form is
 * drawn depends on two things kept by site id: the set of opened editors and the draft of the
 * typed text. Saving and cancelling both end by clearing the id from the opened editors. A failed
 * save leaves it there, so the user can try again.
 */
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { confirmAndDiscard, DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { LinkButton } from "../../kit/link-button.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { changeSite } from "./site-changes.js";
import { isWordpress, type Site, sourceLabel, sourceOf, type TypedSource } from "./site-rules.js";

const drafts = new DraftKind<TypedSource>("site-source");
/**
 * The ids of sites whose editor is open, even if nothing was typed. Kept outside of the row, because a filter may
 * remove the row.
 */
const opened = new KeptState<Record<string, boolean | undefined>>({});

/**
 * The save runs under this name and the button looks it up by the same name, so both must use this
 * function to agree on what is under way.
 */
const saveName = (id: string) => `site source ${id}`;

export function SourceCell({ site }: { site: Site }) {
  const { id, name } = site;
  const isOpen = useKeptState(opened, (all) => all[id]);
  const draft = useDraft(drafts, id, sourceOf(site));
  // Either condition is enough. A changed draft brings the editor back even if the site isn't
  // marked as opened, so unsaved text isn't hidden behind the label.
  if (isOpen || draft.isChanged) return <SourceEditor site={site} draft={draft} />;
  return (
    <span className="block pt-1.75 wrap-anywhere">
      {sourceLabel(site)}{" "}
      {!isWordpress(site) && (
        <LinkButton aria-label={`edit the source of ${name}`} onClick={() => opened.change({ [id]: true })}>
          edit
        </LinkButton>
      )}
    </span>
  );
}

function SourceEditor({ site, draft }: { site: Site; draft: Draft<TypedSource> }) {
  const { id, name } = site;
  const { repo, repoPath } = draft.value;
  const isSaving = useIsUnderWay(saveName(id));
  // Only the path is required. An empty repository is a valid answer and means the monorepo,
  // whereas the root of a repository must be given as ".". A path of spaces counts as empty.
  const hasPath = repoPath.trim() !== "";
  const cancel = async () => {
    // If the user decides to keep the draft, the editor stays open.
    if (await confirmAndDiscard(draft)) opened.change({ [id]: undefined });
  };
  return (
    <form
      aria-label={`Source of ${name}`}
      className="flex flex-col gap-1.5"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load the page again. The path
        // is then checked here too, so a blank one doesn't reach the save.
        event.preventDefault();
        if (hasPath) void save(id, draft);
      }}
    >
      <Input
        aria-label="Repository"
        placeholder="owner/name (empty: DNA monorepo)"
        autoCapitalize="none"
        spellCheck={false}
        value={repo}
        onChange={({ target }) => draft.change({ repo: target.value })}
      />
      <Input
        aria-label="Path in the repository"
        placeholder="clients/… or ."
        autoCapitalize="none"
        spellCheck={false}
        value={repoPath}
        onChange={({ target }) => draft.change({ repoPath: target.value })}
      />
      <span className="flex flex-wrap items-center gap-1.5">
        <Button
          type="submit"
          size="sm"
          disabled={isSaving}
          obstacle={hasPath ? null : 'Say where the build lives in the repo ("." for the root).'}
        >
          {isSaving ? "Saving…" : "Save"}
        </Button>
        <Button type="button" size="sm" variant="ghost" onClick={() => void cancel()}>
          cancel
        </Button>
        <UnsavedMark draft={draft} labels={{ repo: "Repository", repoPath: "Path in the repository" }} />
      </span>
    </form>
  );
}

function save(id: string, draft: Draft<TypedSource>): Promise<unknown> {
  return runOnceAtATime(saveName(id), async () => {
    // Applied to the new values and to those that the edit began from, so both reach the change in
    // the same form: " acme/site " becomes "acme/site".
    const trimmed = ({ repo, repoPath }: TypedSource) => ({ repo: repo.trim(), repoPath: repoPath.trim() });
    try {
      // Saves both fields together, because a path only makes sense with its repository.
      if (draft.isChanged)
        await draft.save((_changes, _from, { value, began }) =>
          changeSite(id, trimmed(value), trimmed(began)),
        );
      // Also reached when nothing was changed, so pressing Save then simply closes the editor. An
      // error skips this line.
      opened.change({ [id]: undefined });
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}
