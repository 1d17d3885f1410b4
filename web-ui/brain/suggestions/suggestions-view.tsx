/*
 * Shows the suggestions screen: it reads the list, groups it and carries out what the user does on
 * a card. SuggestionsView owns the query and the switch for dismissed entries. Findings holds
 * which card parts are open and runs the changes on the server. After a change it invalidates the
 * cached list, so new states reach the cards through the query and not through local edits.
 */
import { type ReactNode, useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { EmptyList } from "../../kit/empty-list.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { cloudRead, type RpcOutputs, rpc, server } from "../../kit/rpc.js";
import { ScreenColumn } from "../../kit/screen-column.js";
import { ScreenHeader } from "../../kit/screen-header.js";
import { showToast } from "../../kit/toast-store.js";
import { CloudOff } from "../../shell/cloud-off.js";
import { dayTimeText } from "../../shell/dates.js";
import { pageCache } from "../../shell/page-cache.js";
import { ReadState } from "../../shell/read-state.js";
import { rowFocusKeeper } from "../../shell/row-focus.js";
import { categoryLines, groupSuggestions, type Suggestion } from "./group-suggestions.js";
import { type OpenPart, SuggestionItem } from "./suggestion-item.js";

/**
 * Shown in place of the list when the server answers that the cloud is disabled. That answer is a
 * successful read, so it does not go through the error path.
 */
const NO_CLOUD = "Cloud sync is not configured. Enable it in Settings → Connections → Voxbury.";

/** What the weekly job suggests, for example about branches and worktrees that are no longer needed. */
export function SuggestionsView() {
  const query = rpc.insights.suggestions.useQuery(undefined, cloudRead);
  const [showDismissed, setShowDismissed] = useState(false);
  // Undefined while loading, after a failed first read and when the cloud is disabled. The header
  // then has neither a hint nor a toggle.
  const found = query.data?.cloudDisabled ? undefined : query.data;
  // Not offered when the list is empty, since there would be nothing to reveal. The same element
  // goes to the header and to the empty list, where it helps if every suggestion is dismissed.
  const dismissedToggle = found && found.suggestions.length > 0 && (
    <Button type="button" size="sm" onClick={() => setShowDismissed(!showDismissed)}>
      {showDismissed ? "Hide dismissed" : "Show dismissed"}
    </Button>
  );
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <ScreenHeader title="Suggestions" hint={found && originLine(found)} action={dismissedToggle} />
      <ScreenColumn width="reading">
        <ReadState query={query}>
          {(data) =>
            data.cloudDisabled ? (
              <p className="text-muted">
                <CloudOff>{NO_CLOUD}</CloudOff>
              </p>
            ) : (
              <Findings data={data} showDismissed={showDismissed} dismissedToggle={dismissedToggle} />
            )
          }
        </ReadState>
      </ScreenColumn>
    </div>
  );
}

interface FindingsProps {
  data: RpcOutputs["insights"]["suggestions"];
  showDismissed: boolean;
  dismissedToggle: ReactNode;
}

/**
 * Rendered only with real data, after the disabled case has been handled above.
 */
function Findings({ data, showDismissed, dismissedToggle }: FindingsProps) {
  const { suggestions } = data;
  // Holds one suggestion id per part, so opening a detail closes the one open before. The two
  // parts are independent: the detail of one card and the picker of another can be open together.
  const [open, setOpen] = useState<Record<OpenPart, string | null>>({ detail: null, picker: null });
  // Shared by all cards, so one running change disables Accept and Dismiss everywhere on the
  // screen.
  const [isChanging, setChanging] = useState(false);
  const [isCreating, setCreating] = useState(false);
  // An empty list until the projects are loaded, so the cards do not have to wait for them.
  const projects = rpc.project.list.useQuery().data ?? [];
  const groups = groupSuggestions(suggestions, showDismissed);

  // Sends the new state, reloads the list and then gives the focus back. The promise is not
  // awaited by the click handler, so a failed update is reported here as a toast.
  const setState = async (
    { id }: Suggestion,
    state: "accepted" | "dismissed",
    button: HTMLElement | undefined,
  ) => {
    // Taken before anything changes, because a dismissed card can leave the list during the reload
    // and take its button with it.
    const keepFocus = button && rowFocusKeeper(button);
    setChanging(true);
    try {
      await server.insights.setSuggestionState.mutate({ id, state });
    } catch (error) {
      showToast(errorSentence(error, "Could not update that suggestion"), "error");
    }
    // Runs after a failed update as well, so the cards show what the server holds. The buttons
    // stay disabled until the reload is done.
    await pageCache.insights.suggestions.invalidate();
    setChanging(false);
    // Waits for the next frame, so that React can first render the buttons as enabled. A disabled
    // button cannot take the focus.
    if (keepFocus) requestAnimationFrame(keepFocus);
  };
  // Creates a card in the chosen project from the title and body of the suggestion. On failure the
  // picker stays open, so the user can choose again.
  const create = async ({ id, title, body }: Suggestion, slug: string) => {
    setCreating(true);
    try {
      await server.insights.createTaskFrom.mutate({ suggestionId: id, slug, title, body });
      showToast("Card created in Backlog", "success");
      // Closes the picker only if it still belongs to this suggestion. The user may have opened
      // the picker of another card while the request ran, and that one must stay open.
      setOpen((parts) => (parts.picker === id ? { ...parts, picker: null } : parts));
      await pageCache.insights.suggestions.invalidate();
    } catch (error) {
      showToast(errorSentence(error, "Could not create the card"), "error");
    }
    setCreating(false);
  };
  return (
    <>
      {groups.length === 0 && <EmptyList action={dismissedToggle}>{emptyText(data)}</EmptyList>}
      {groups.map(({ category, items }) => (
        <section key={category} aria-label={category} className="flex flex-col gap-2 pt-2">
          <div>
            <h3 className="text-title">
              <span className="capitalize">{category}</span>{" "}
              <span className="digits font-normal text-muted">({items.length})</span>
            </h3>
            <p className="text-muted">{categoryLines[category]}</p>
          </div>
          <ul className="flex flex-col gap-2">
            {items.map((suggestion) => (
              <SuggestionItem
                key={suggestion.id}
                suggestion={suggestion}
                projects={projects}
                isDetailOpen={open.detail === suggestion.id}
                isPickerOpen={open.picker === suggestion.id}
                onToggle={(part) =>
                  setOpen((parts) => ({
                    ...parts,
                    [part]: parts[part] === suggestion.id ? null : suggestion.id,
                  }))
                }
                isChanging={isChanging}
                isCreating={isCreating}
                onState={(state, button) => {
                  // No button means that the call came from a removed worktree. The detail is
                  // closed first, because it would otherwise go on describing a folder that has
                  // just been removed.
                  if (!button) setOpen((parts) => ({ ...parts, detail: null }));
                  void setState(suggestion, state, button);
                }}
                onCreate={(slug) => void create(suggestion, slug)}
              />
            ))}
          </ul>
        </section>
      ))}
    </>
  );
}

/**
 * Joins up to three sentences for the header. The optional ones begin with a space, so they can be
 * appended without a separator.
 */
function originLine(data: RpcOutputs["insights"]["suggestions"]): string {
  const { lastRunAt, costHidden, otherMachines } = data;
  const run = lastRunAt
    ? `From the weekly job, last run ${dayTimeText(lastRunAt)}.`
    : "The weekly job has not reported a run yet.";
  const cost = costHidden ? " Spend suggestions are visible to admins only." : "";
  // Agrees with the count: 1 gives "is" and 3 gives "are". With 0 the sentence is left out and the
  // verb goes unused.
  const verb = otherMachines === 1 ? "is" : "are";
  const others = otherMachines
    ? ` ${counted(otherMachines, "finding")} from other machines ${verb} not shown, since they describe disks that are not this one.`
    : "";
  return run + cost + others;
}

/**
 * Called when no group is visible. The list is tested first: if it has entries, the filter hid
 * them, and the texts about the job would be misleading.
 */
function emptyText({ suggestions, lastRunAt }: RpcOutputs["insights"]["suggestions"]): string {
  if (suggestions.length > 0) return "Every suggestion here has been dismissed.";
  return lastRunAt
    ? "The weekly job ran and found nothing to suggest."
    : "The weekly job has not run yet. Check that the schedule is installed on at least one machine.";
}
