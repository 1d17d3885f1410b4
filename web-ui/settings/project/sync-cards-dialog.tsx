/*
 * Lets the user pick columns and cards of a board, then creates the Teamwork tasks one call after
 * another. The lists are derived anew at each render: the ticked columns narrow the cards to the
 * eligible ones, and taking out the deselected ids gives the selection. Starting a sync sets the
 * progress state, which replaces the pickers with a progress view. Nothing sets that state back to
 * null, so another sync needs a newly mounted dialog.
 */
import { useState } from "react";
import { DONE_COLUMN, TRASH_COLUMN } from "../../../common/records/columns.js";
import { teamworkTaskOf } from "../../../common/teamwork-task.js";
import { Button } from "../../kit/button.js";
import { Checkbox } from "../../kit/checkbox.js";
import { counted } from "../../kit/counted.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { Modal } from "../../kit/modal.js";
import { longCall, rpc, server } from "../../kit/rpc.js";
import { toggled } from "../../kit/toggled.js";
import { refreshCards, useAllCards } from "../../shell/cards/card-lists.js";
import type { ListedCard } from "../../shell/cards/types.js";
import { ReadState } from "../../shell/read-state.js";

/**
 * Limits how many failures are listed by title. With 8 failures, five are listed and a last line
 * says that there are 3 more.
 */
const MAX_FAILURES = 5;

interface SyncCardsProps {
  projectSlug: string;
  /** The name of the Teamwork project. */
  projectName: string;
  onClose: () => void;
}

/**
 * Describes one sync run. The run counts as going on while `done` is less than `total`, and only
 * the last update makes them equal.
 */
interface Progress {
  total: number;
  /**
   * Counts the cards already tried, including those that failed, so it is also the index of the
   * card being synced.
   */
  done: number;
  title: string;
  failures: { title: string; reason: string }[];
}

/** Creates a Teamwork task for each chosen card that has none. */
export function SyncCardsToTeamworkDialog({ projectSlug: slug, projectName, onClose }: SyncCardsProps) {
  const columns = rpc.board.getColumns.useQuery({ slug });
  const { cards, failure } = useAllCards(slug);
  // Null means that the user hasn't touched the columns, so the default below applies as soon as
  // they load. An empty array is a real choice: no columns.
  const [chosenColumns, chooseColumns] = useState<readonly string[] | null>(null);
  // Holds the ids of deselected cards instead of selected ones, so cards start out selected as
  // soon as they load or become eligible.
  const [left, setLeft] = useState<readonly string[]>([]);
  const [progress, setProgress] = useState<Progress | null>(null);

  const offered = (columns.data ?? []).filter(({ id }) => id !== TRASH_COLUMN);
  // By default, all offered columns are ticked except the done column, whose cards the user has to
  // add deliberately.
  const shown = chosenColumns ?? offered.map(({ id }) => id).filter((id) => id !== DONE_COLUMN);
  // The list is empty until the cards load. Cards that have a task drop out, so a card synced
  // earlier isn't offered for a second one.
  const eligible = (cards ?? []).filter(
    (card) => shown.includes(card.columnId) && teamworkTaskOf(card) === undefined,
  );
  // Starts from the eligible cards, so an id in `left` that is no longer eligible has no effect.
  const selected = eligible.filter(({ id }) => !left.includes(id));
  const isSyncing = progress !== null && progress.done < progress.total;

  // Works on the selection of the render in which the button was clicked. A refetch during the run
  // doesn't change which cards are synced or the total.
  const sync = async () => {
    // Every progress update of the run shares this array. A failure pushed here is therefore sure
    // to be shown only with the next update, which follows for the next card or at the end.
    const failures: Progress["failures"] = [];
    const total = selected.length;
    for (const [done, { id: cardId, title }] of selected.entries()) {
      setProgress({ total, done, title, failures });
      try {
        // Waits for each card before the next one starts, so the progress view can name the single
        // card in hand.
        await server.board.syncCardToTeamwork.mutate({ slug, cardId }, longCall);
      } catch (error) {
        // A failed card is noted and the loop goes on, so one error doesn't stop the remaining
        // cards.
        failures.push({ title, reason: errorSentence(error, "unknown") });
      }
    }
    // Runs before the last progress update, so the dialog stays busy until the cards are
    // refreshed. With 3 cards, `done` is still 2 here and becomes 3 only in the update below.
    await refreshCards();
    setLeft([]);
    setProgress({ total, done: total, title: "", failures });
  };
  return (
    <Modal
      open
      size="lg"
      title="Sync existing cards to Teamwork"
      isBusy={isSyncing}
      closesBeside
      onClose={onClose}
      footer={
        progress && !isSyncing ? (
          <Button type="button" size="sm" onClick={onClose}>
            Close
          </Button>
        ) : (
          <>
            <span className="mr-auto text-muted">{`${selected.length} selected · ${eligible.length} eligible`}</span>
            <Button type="button" variant="ghost" size="sm" disabled={isSyncing} onClick={onClose}>
              Cancel
            </Button>
            <Button
              type="button"
              variant="primary"
              size="sm"
              disabled={isSyncing || selected.length === 0}
              onClick={() => void sync()}
            >
              {`Sync ${counted(selected.length, "card")}`}
            </Button>
          </>
        )
      }
    >
      <p className="mb-4 text-muted">
        {`Will create a Teamwork task in ${projectName} for each selected card.`}
      </p>
      {progress ? (
        <SyncProgress {...progress} />
      ) : (
        <ReadState query={columns}>
          {() => (
            <div className="flex flex-col gap-4">
              <fieldset className="flex flex-wrap gap-x-5">
                <legend className="mb-1 text-label font-medium text-muted">Sync columns</legend>
                {offered.map(({ id, title }) => (
                  <Checkbox
                    key={id}
                    checked={shown.includes(id)}
                    onChange={() => {
                      // Toggles within `shown`, not `chosenColumns`, which may still be null. The
                      // first click thus turns the default into an explicit choice.
                      chooseColumns(toggled(shown, id));
                      // The list of cards changes with the columns, so earlier deselections are
                      // dropped and every eligible card is selected again.
                      setLeft([]);
                    }}
                  >
                    {title}
                  </Checkbox>
                ))}
              </fieldset>
              <Failure>{failure}</Failure>
              {cards && (
                <EligibleCards
                  cards={eligible}
                  left={left}
                  hasColumns={shown.length > 0}
                  onChange={setLeft}
                />
              )}
            </div>
          )}
        </ReadState>
      )}
    </Modal>
  );
}

interface EligibleCardsProps {
  cards: readonly ListedCard[];
  /** The ids of cards that the user has deselected. */
  left: readonly string[];
  /**
   * Tells apart the two reasons for an empty list: no column is ticked, or the ticked ones have no
   * eligible card.
   */
  hasColumns: boolean;
  onChange: (left: readonly string[]) => void;
}

/**
 * Keeps no state of its own. Each change hands the parent a complete new list of deselected ids:
 * empty for all selected, every listed id for none.
 */
function EligibleCards({ cards, left, hasColumns, onChange }: EligibleCardsProps) {
  if (cards.length === 0) {
    return (
      <p className="text-muted">
        {hasColumns
          ? "All cards in the selected columns are already mirrored — nothing to sync."
          : "Pick at least one column above to see eligible cards."}
      </p>
    );
  }
  // Counts the listed cards instead of subtracting the length of `left`, which could include ids
  // that aren't listed.
  const selected = cards.filter(({ id }) => !left.includes(id)).length;
  return (
    <div>
      <div className="flex items-center gap-2">
        <span className="mr-auto text-muted">{`${selected} of ${cards.length} selected`}</span>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={selected === cards.length}
          onClick={() => onChange([])}
        >
          Select all
        </Button>
        <Button
          type="button"
          variant="ghost"
          size="sm"
          disabled={selected === 0}
          onClick={() => onChange(cards.map(({ id }) => id))}
        >
          Deselect all
        </Button>
      </div>
      <ul className="mt-1 divide-y divide-hairline">
        {cards.map(({ id, title, columnId }) => (
          <li key={id}>
            <Checkbox checked={!left.includes(id)} onChange={() => onChange(toggled(left, id))}>
              {title} <span className="text-label text-faint">{`${columnId} · ${id}`}</span>
            </Checkbox>
          </li>
        ))}
      </ul>
    </div>
  );
}

/**
 * The bar divides by `total`, which isn't zero because the sync button is disabled without a
 * selection. If 1 of 4 cards fails, the bar still ends at 100%, and the text says "Synced 3 of 4."
 */
function SyncProgress({ total, done, title, failures }: Progress) {
  // Zero or negative if all failures fit in the list, in which case the line about further ones is
  // left out.
  const more = failures.length - MAX_FAILURES;
  return (
    <div role="status" className="flex flex-col gap-3">
      <p>
        {done < total ? `Syncing ${done} of ${total}...` : `Synced ${total - failures.length} of ${total}.`}
      </p>
      {done < total && <p className="truncate text-muted">{title}</p>}
      <div className="h-1.5 overflow-hidden rounded-pill bg-surface-2">
        <div className="h-full bg-accent" style={{ width: `${(done / total) * 100}%` }} />
      </div>
      {failures.length > 0 && (
        <div className="text-blocked">
          <p>{`${failures.length} failed:`}</p>
          <ul>
            {failures.slice(0, MAX_FAILURES).map((failure, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: titles repeat, and the list only grows.
              <li key={index} className="wrap-anywhere">{`${failure.title}: ${failure.reason}`}</li>
            ))}
          </ul>
          {more > 0 && <p>{`... and ${more} more`}</p>}
        </div>
      )}
    </div>
  );
}
