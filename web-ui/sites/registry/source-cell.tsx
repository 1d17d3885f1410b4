import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Input } from "../../kit/input.js";
import { LinkButton } from "../../kit/link-button.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { changeSite } from "./site-changes.js";
import { isWordpress, repoEditPatch, type Site, sourceLabel, type TypedSource } from "./site-rules.js";

/** The open editors, by site. What is typed outlives its row, which a filter may take away. */
const edits = new KeptState<Record<string, TypedSource | undefined>>({});

const saveName = (id: string) => `site source ${id}`;

export function SourceCell({ site }: { site: Site }) {
  const { id, name, repo, repoPath } = site;
  const typed = useKeptState(edits, (open) => open[id]);
  if (typed) return <SourceEditor site={site} typed={typed} />;
  return (
    <span className="block pt-1.75 wrap-anywhere">
      {sourceLabel(site)}{" "}
      {!isWordpress(site) && (
        <LinkButton
          aria-label={`edit the source of ${name}`}
          onClick={() => edits.change({ [id]: { repo: repo ?? "", path: repoPath ?? "" } })}
        >
          edit
        </LinkButton>
      )}
    </span>
  );
}

function SourceEditor({ site, typed }: { site: Site; typed: TypedSource }) {
  const { id, name } = site;
  const isSaving = useIsUnderWay(saveName(id));
  const type = (change: Partial<TypedSource>) => edits.change({ [id]: { ...typed, ...change } });
  const close = () => edits.change({ [id]: undefined });
  return (
    <form
      aria-label={`Source of ${name}`}
      className="flex flex-col gap-1.5"
      onSubmit={(event) => {
        event.preventDefault();
        void save(site, typed);
      }}
    >
      <Input
        aria-label="Repository"
        placeholder="owner/name (empty: DNA monorepo)"
        autoCapitalize="none"
        spellCheck={false}
        value={typed.repo}
        onChange={({ target }) => type({ repo: target.value })}
      />
      <Input
        aria-label="Path in the repository"
        placeholder="clients/… or ."
        autoCapitalize="none"
        spellCheck={false}
        value={typed.path}
        onChange={({ target }) => type({ path: target.value })}
      />
      <span className="flex gap-1.5">
        <Button type="submit" size="sm" disabled={isSaving}>
          {isSaving ? "Saving…" : "Save"}
        </Button>
        <Button type="button" size="sm" variant="ghost" onClick={close}>
          cancel
        </Button>
      </span>
    </form>
  );
}

function save(site: Site, typed: TypedSource): Promise<unknown> {
  const { id } = site;
  return onceAtATime(saveName(id), async () => {
    const patch = repoEditPatch(site, typed);
    if ("error" in patch) return showToast(patch.error, "error");
    try {
      if (patch.changes) await changeSite(id, patch.changes);
    } catch (error) {
      return showToast(errorSentence(error), "error");
    }
    // Unless something else has been typed meanwhile.
    if (edits.get()[id] === typed) edits.change({ [id]: undefined });
  });
}
