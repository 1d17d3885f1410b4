/*
 * Shows a select for each row of the status mapping and saves every choice at once. The rows come
 * from the board's columns and the link, and each row builds the change that sets its own status.
 * The statuses on offer come from a separate query, so the selects work with the stored values
 * alone until it succeeds. A project with its own mapping also gets a button that sets it to null
 * and so returns to the default.
 */
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { useSavedChoice } from "../../kit/forms/saved-choice.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { optionsOf, Select } from "../../kit/select.js";
import { ReadState } from "../../shell/read-state.js";
import { useLinkChange } from "./link-change.js";
import { statusRows } from "./ticket-status-map.js";

/**
 * For a minute, statuses already fetched count as fresh, so opening the editor again within that
 * time reuses them without a new request.
 */
const FRESH_MS = 60_000;

interface TicketStatusMapEditorProps {
  slug: string;
  projectKey: string;
  link: RpcOutputs["marrowby"]["projectLink"];
}

/** Sets which status a ticket gets when its card is created, moves on the board or is paused. */
export function TicketStatusMapEditor({ slug, projectKey, link }: TicketStatusMapEditorProps) {
  const change = useLinkChange(slug);
  const columns = rpc.board.getColumns.useQuery({ slug });
  const statuses = rpc.marrowby.projectStatuses.useQuery({ projectKey }, { staleTime: FRESH_MS });
  // All selects and the reset button share this one saver. They are disabled together while a save
  // runs, so a second change can't be started from here before the first one ends.
  const saved = useSavedChoice(change);
  // Empty while the statuses load or if they can't be listed. Each select then offers "None" and
  // its current status.
  const names = statuses.data?.map(({ name }) => name) ?? [];
  // Shown only if no save has failed, because the error of a save takes precedence at the bottom
  // of the section.
  const listFailure =
    statuses.error && `Marrowby did not list ${projectKey}'s statuses: ${errorSentence(statuses.error)}`;
  return (
    <section
      aria-label="Ticket status by column"
      className="flex flex-col gap-3 border-t border-hairline pt-4"
    >
      <h4 className="text-label font-semibold text-muted uppercase">Ticket status by column</h4>
      <p className="text-muted">
        {`When a card linked to a ${projectKey} ticket moves, its ticket moves to the status chosen here. None leaves the ticket where it is. `}
        {link.statusMap ? "This project has its own mapping." : "This project uses the default mapping."}
      </p>
      <ReadState query={columns} waiting="Loading columns...">
        {(data) => (
          <div className="grid gap-3 sm:grid-cols-2">
            {statusRows(data, link).map(({ key, label, status, withStatus }) => (
              <Field key={key} label={label}>
                <Select
                  value={status ?? ""}
                  disabled={saved.isSaving}
                  onChange={({ target }) => saved.choose(withStatus(target.value || null))}
                >
                  <option value="">None</option>
                  {optionsOf(statusChoices(names, status, projectKey, statuses.isSuccess))}
                </Select>
              </Field>
            ))}
          </div>
        )}
      </ReadState>
      {link.statusMap && (
        <Button
          type="button"
          size="sm"
          className="self-start"
          disabled={saved.isSaving}
          onClick={() => saved.choose({ statusMap: null })}
        >
          Use the default mapping
        </Button>
      )}
      <Failure>{saved.error ?? listFailure}</Failure>
    </section>
  );
}

/**
 * Makes sure that the current status is among the options, since a select can't show a value that
 * it has no option for. With "To Do" and "Done" listed, a stored "done" selects the option
 * labelled "Done", while a stored "Review" is put in front as an extra option.
 */
function statusChoices(
  names: readonly string[],
  current: string | null,
  projectKey: string,
  isKnown: boolean,
) {
  const choices = names.map((name) => ({
    // Use the stored spelling, because Marrowby ignores upper and lower case, but the select only shows a value that
    // matches exactly.
    value: name.toLowerCase() === current?.toLowerCase() ? current : name,
    label: name,
  }));
  if (!current || choices.some(({ value }) => value === current)) return choices;
  // Says that the status isn't in the workflow only if the list was fetched. While it loads or
  // after a failure, a missing name proves nothing, so the plain status is shown.
  const label = isKnown ? `${current} (not in ${projectKey}'s workflow)` : current;
  return [{ value: current, label }, ...choices];
}
