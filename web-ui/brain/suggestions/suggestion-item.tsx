/*
 * Draws one suggestion as a card with buttons to accept it, dismiss it, create a task from it or
 * look at what it found. The card keeps no state: the parent says which parts are open and what is
 * in progress, and each click goes back through a callback. The evidence decides what the detail
 * shows. A path makes the detail available, and branch names next to it select the branch list
 * instead of the worktree view.
 */
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { BranchDetail } from "./branch-detail.js";
import { type Suggestion, suggestionBranches, suggestionWorktreePath } from "./group-suggestions.js";
import { WorktreeDetail } from "./worktree-detail.js";

/**
 * The two parts of a card that open separately. The parent uses these values as keys of its open
 * state, so a new part needs an entry there too.
 */
export type OpenPart = "detail" | "picker";

interface SuggestionItemProps {
  suggestion: Suggestion;
  projects: readonly { slug: string; name: string }[];
  isDetailOpen: boolean;
  isPickerOpen: boolean;
  onToggle: (part: OpenPart) => void;
  /**
   * Disables Accept and Dismiss while a state change runs. A button also stays disabled when the
   * suggestion already has its state, but the other one remains usable, so an accepted suggestion
   * can still be dismissed.
   */
  isChanging: boolean;
  /**
   * Locks the project picker while a card is being created and changes its placeholder to
   * "Creating…".
   */
  isCreating: boolean;
  /**
   * The button is passed when the user clicked Accept or Dismiss, so that focus can be restored.
   * It is left out when a worktree was removed, and the parent takes its absence as the sign to
   * close the detail.
   */
  onState: (state: "accepted" | "dismissed", button?: HTMLElement) => void;
  /**
   * Called with the slug of the chosen project. Picking an option starts the creation at once,
   * with no further confirmation.
   */
  onCreate: (slug: string) => void;
}

/**
 * Other severities, "low" among them, fall back to the faint colour where this is read.
 */
const severityClasses: Record<string, string> = { high: "text-blocked", medium: "text-accent" };

export function SuggestionItem(props: SuggestionItemProps) {
  const { suggestion, projects, isDetailOpen, isPickerOpen, onToggle, isChanging, isCreating } = props;
  const { severity, state, title, body, project_slug: project } = suggestion;
  // Null hides the "Show contents" button and also keeps the detail closed, even if isDetailOpen
  // is true.
  const path = suggestionWorktreePath(suggestion);
  // Has an effect only together with a path, which then serves as the repository directory for
  // BranchDetail.
  const branches = suggestionBranches(suggestion);
  return (
    <li className="flex flex-col gap-2 rounded-card border border-hairline bg-surface-1 px-4 py-3">
      <p className="flex flex-wrap items-center gap-2">
        <span className={`text-label font-semibold ${severityClasses[severity] ?? "text-faint"}`}>
          {severity}
        </span>
        {project && <Badge>{project}</Badge>}
        {state !== "new" && <Badge tone={state === "accepted" ? "done" : "neutral"}>{state}</Badge>}
      </p>
      <h4 className="font-semibold wrap-anywhere">{title}</h4>
      <p className="text-muted whitespace-pre-line wrap-anywhere">{body}</p>
      <div className="flex flex-wrap gap-2 pt-1">
        {path && (
          <Button
            type="button"
            size="sm"
            variant="ghost"
            aria-expanded={isDetailOpen}
            onClick={() => onToggle("detail")}
          >
            {isDetailOpen ? "Hide contents" : "Show contents"}
          </Button>
        )}
        <Button type="button" size="sm" aria-expanded={isPickerOpen} onClick={() => onToggle("picker")}>
          Create task
        </Button>
        <Button
          type="button"
          size="sm"
          disabled={isChanging || state === "accepted"}
          onClick={({ currentTarget }) => props.onState("accepted", currentTarget)}
        >
          {state === "accepted" ? "Accepted" : "Accept"}
        </Button>
        <Button
          type="button"
          size="sm"
          variant="ghost"
          disabled={isChanging || state === "dismissed"}
          onClick={({ currentTarget }) => props.onState("dismissed", currentTarget)}
        >
          {state === "dismissed" ? "Dismissed" : "Dismiss"}
        </Button>
      </div>
      {isPickerOpen && (
        <div className="flex max-w-96 flex-col gap-1.5 border-t border-hairline pt-3">
          <p className="text-muted">
            Which project should this land in? It goes to Backlog with the finding as its prompt.
          </p>
          <SearchableSelect
            aria-label="Project for the new card"
            value={null}
            options={projects.map(({ slug, name }) => ({ value: slug, label: name }))}
            placeholder={isCreating ? "Creating…" : "Choose a project…"}
            searchPlaceholder="Search projects…"
            emptyLabel="No projects found"
            disabled={isCreating}
            clearable={false}
            onChange={(slug) => slug && props.onCreate(slug)}
          />
        </div>
      )}
      {isDetailOpen && path && (
        <div className="border-t border-hairline pt-3">
          {branches ? (
            <BranchDetail dir={path} names={branches} />
          ) : (
            <WorktreeDetail path={path} onRemoved={() => props.onState("accepted")} />
          )}
        </div>
      )}
    </li>
  );
}
