/*
 * Lets the user tick open issues of a connected service and imports them as cards in one call.
 * IssueImportDialog owns the ticked ids and the chosen skills, because the footer and the request
 * need both; Issues and SkillChoice show them and report changes. Issues loads the listing and,
 * for repository providers, asks for a source first if none is set. A successful import shows a
 * summary, tells the caller and then closes the dialog, while the form is locked for as long as
 * the import runs.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { SkillsPicker } from "../../kit/forms/skills-picker.js";
import { Icon } from "../../kit/icon.js";
import { Spinner } from "../../kit/loading.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { toggled } from "../../kit/toggled.js";
import { useAction } from "../../kit/use-action.js";
import { importSummary } from "./import-issues.js";
import { IssueList } from "./issue-list.js";
import { IssueSource } from "./issue-source.js";
import { SKILLS_FRESH_MS, usualSkills } from "./usual-skills.js";

/**
 * The keys also define the type of `provider`, so a new provider has to be added here before a
 * caller can pass it.
 */
const PROVIDER_LABELS = { github: "GitHub", gitlab: "GitLab", teamwork: "Teamwork" };

/**
 * One shared empty set for the start and for each reset. It is typed as read-only because changing
 * it in place would alter the starting state of later dialogs.
 */
const NOTHING: ReadonlySet<string> = new Set();

export interface IssueImportDialogProps {
  slug: string;
  provider: keyof typeof PROVIDER_LABELS;
  onClose: () => void;
  onImported: () => void;
}

/** Creates cards from a project's open issues. */
export function IssueImportDialog({ slug, provider, onClose, onImported }: IssueImportDialogProps) {
  const [ticked, setTicked] = useState(NOTHING);
  // Null until the user changes the skills. Until then the usual skills apply, even if they load
  // after the dialog has opened.
  const [chosenSkills, setChosenSkills] = useState<readonly string[] | null>(null);
  const offered = rpc.board.listAvailableSkills.useQuery({ slug }, { staleTime: SKILLS_FRESH_MS });
  // `??` keeps an empty list as a choice: a user who removes all skills gets [], not the usual
  // ones, and the request then has no `defaults`.
  const skills = chosenSkills ?? usualSkills(offered.data);
  const tasks = useAction(rpc.integrations.importTasks, {
    trpc: longCall,
    failureText: "Import failed",
    // An import that creates nothing, for example because all ticked issues were imported before,
    // still counts as done. It gets a neutral toast instead of a success, and the dialog closes as
    // well.
    onDone: (result) => {
      showToast(importSummary(result), result.created.length > 0 ? "success" : "info");
      onImported();
      onClose();
    },
  });
  // The set and the read-only list are copied into plain arrays for the request.
  const importTicked = () =>
    tasks.run({
      slug,
      provider,
      ids: [...ticked],
      enhance: true,
      ...(skills.length > 0 && { defaults: { skills: [...skills] } }),
    });
  return (
    <Modal
      open
      size="lg"
      title={`Import from ${PROVIDER_LABELS[provider]}`}
      isBusy={tasks.isBusy}
      onClose={onClose}
      footer={
        <div className="flex flex-1 items-center justify-end gap-2">
          {ticked.size > 0 && <span className="mr-auto text-muted">{`${ticked.size} selected`}</span>}
          <Button type="button" variant="ghost" disabled={tasks.isBusy} onClick={onClose}>
            Cancel
          </Button>
          <Button
            type="button"
            variant="primary"
            disabled={ticked.size === 0 || tasks.isBusy}
            onClick={importTicked}
          >
            {tasks.isBusy ? <Spinner /> : <Icon name="plus" />}
            {tasks.isBusy ? " Importing…" : `Import ${ticked.size}`}
          </Button>
        </div>
      }
    >
      <fieldset disabled={tasks.isBusy} className="flex min-w-0 flex-col gap-4">
        <p className="text-muted">
          Pick the issues to bring in. Each becomes a card linked back to the original, and its prompt is
          enhanced by AI in the background right after import.
        </p>
        <Issues slug={slug} provider={provider} ticked={ticked} onTick={setTicked} />
        <SkillChoice
          offered={offered.data ?? []}
          isLoading={offered.isPending}
          error={offered.error}
          chosen={skills}
          onChange={setChosenSkills}
        />
      </fieldset>
    </Modal>
  );
}

interface IssuesProps extends Pick<IssueImportDialogProps, "slug" | "provider"> {
  ticked: ReadonlySet<string>;
  /**
   * Receives the complete new set, not just the id that changed.
   */
  onTick: (ticked: ReadonlySet<string>) => void;
}

/** The open issues, or what the user must do first to see them. */
function Issues({ slug, provider, ticked, onTick }: IssuesProps) {
  // Isn't retried, so that a failure such as a missing connection is shown at once instead of
  // after several long attempts.
  const { data: listing, error } = rpc.integrations.listIssues.useQuery(
    { slug, provider },
    { retry: false, trpc: longCall },
  );
  // Whether the user is replacing a source that already works. Only the "change" button sets it,
  // and that is shown for repository providers only.
  const [isChanging, setChanging] = useState(false);
  // Checked before the listing, because a failed refetch can leave the earlier data in place next
  // to the error.
  if (error) {
    return <Failure>{errorSentence(error, "Could not load tasks.")}</Failure>;
  }
  if (!listing) {
    return (
      <p className="flex items-center gap-2 text-muted">
        <Spinner /> Loading tasks…
      </p>
    );
  }
  const { needsSource, source, sourceName, available, hint, tasks } = listing;
  // Teamwork has no source form here, so it goes straight to the listing or the hint, even if
  // `needsSource` is set.
  const isRepo = provider !== "teamwork";
  // Without a source there is no list to go back to, so the form gets no cancel handler. When the
  // user is merely changing the source, cancelling returns to the current list.
  if (isRepo && (needsSource || isChanging)) {
    return (
      <>
        {needsSource && hint && <p className="text-muted wrap-anywhere">{hint}</p>}
        <IssueSource
          slug={slug}
          provider={provider}
          onCancel={needsSource ? undefined : () => setChanging(false)}
          onSaved={() => {
            setChanging(false);
            // The ticked ids belong to the issues of the previous source, so they must not be
            // imported from the new one.
            onTick(NOTHING);
          }}
        />
      </>
    );
  }
  return (
    <>
      {source && (
        <p className="flex min-w-0 items-center gap-2 text-muted">
          <span className="truncate">
            Pulling from <span className="font-mono text-label text-ink">{sourceName ?? source}</span>
          </span>
          {isRepo && (
            <button
              type="button"
              onClick={() => setChanging(true)}
              className="shrink-0 rounded-control text-accent hover:underline"
            >
              change
            </button>
          )}
        </p>
      )}
      {!available && <p className="text-muted wrap-anywhere">{hint}</p>}
      {available && tasks.length === 0 && <p className="text-muted">No open tasks found.</p>}
      {available && tasks.length > 0 && <IssueList listing={listing} ticked={ticked} onTick={onTick} />}
    </>
  );
}

interface SkillChoiceProps {
  /**
   * Taken from the picker's own props, so the two can't drift apart.
   */
  offered: Parameters<typeof SkillsPicker>[0]["skills"];
  isLoading: boolean;
  error: unknown;
  chosen: readonly string[];
  onChange: (chosen: string[]) => void;
}

/**
 * The header shows the number of chosen skills even when collapsed, so the user sees that skills
 * will be applied without opening the section. Each toggle builds the next list from the one
 * shown, so the first change starts from the usual skills and turns them into the user's own
 * choice.
 */
function SkillChoice({ offered, isLoading, error, chosen, onChange }: SkillChoiceProps) {
  const [isOpen, setOpen] = useState(false);
  // Kept here and not in the picker, which is unmounted when the section is collapsed, so the
  // search text is still there on reopening.
  const [search, setSearch] = useState("");
  return (
    <section className="border-t border-hairline">
      <h3>
        <button
          type="button"
          aria-expanded={isOpen}
          onClick={() => setOpen(!isOpen)}
          className="focus-inset flex min-h-10 w-full items-center gap-2 rounded-control text-left"
        >
          <Icon name={isOpen ? "chevron-down" : "chevron-right"} className="text-muted" />
          <span className="font-medium">Skills</span>
          <span className="text-label text-muted">
            {chosen.length > 0 ? `${chosen.length} selected` : "none"}
          </span>
        </button>
      </h3>
      {isOpen && (
        <div className="flex flex-col gap-3 pt-1 pb-2 pl-6">
          <p className="text-label text-faint">
            Applied to every card in this import, and written into each prompt so the session actually follows
            them.
          </p>
          <SkillsPicker
            skills={offered}
            loading={isLoading}
            error={error}
            search={search}
            onSearchChange={setSearch}
            isSelected={(id) => chosen.includes(id)}
            toggle={(id) => onChange(toggled(chosen, id))}
          />
        </div>
      )}
    </section>
  );
}
