/*
 * Lists a card's dependencies in both directions and lets the user add and remove them. A
 * dependency runs from the blocking card to the waiting one, so removing a row under "Blocked by"
 * sends the other card as `fromCardId`, and under "Blocks" as `toCardId`. The rows are computed
 * from two queries, the project's dependencies and its cards. Successful changes made here
 * invalidate the dependencies, and the lists follow from the new data.
 */
import { useMemo, useState } from "react";
import { BACKLOG_COLUMN } from "../../../common/records/columns.js";
import { MonoText } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Icon } from "../../kit/icon.js";
import { IconButton } from "../../kit/icon-button.js";
import { rpc } from "../../kit/rpc.js";
import { StatusDot } from "../../kit/status-dot.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { BlockingCardPicker } from "../../shell/cards/blocking-card-picker.js";
import { useAllCards } from "../../shell/cards/card-lists.js";
import type { CardSectionProps } from "../card-props.js";
import { type DependencyRow, dependencyRows, dependencyTone } from "./dependency-rows.js";
import { DownstreamCardPicker } from "./downstream-card-picker.js";

/** Shows which cards this one waits for, and which cards wait for it. */
export function CardDependencies({ slug, cardId }: CardSectionProps) {
  // One value for both pickers, so at most one of them is open.
  const [picking, pick] = useState<"blocker" | "downstream" | null>(null);
  const cache = rpc.useUtils();
  const dependencies = rpc.board.getDependencies.useQuery({ slug }).data;
  const { cards } = useAllCards(slug);
  // Has no rows until both queries have data. Until then the lists show neither rows nor their
  // empty text, and adding is disabled.
  const rows = useMemo(
    () => dependencies && cards && dependencyRows(dependencies, cards, cardId),
    [dependencies, cards, cardId],
  );
  // False while the cards are loading or if this card is not among them, so the text "ready to
  // start" appears only for a card known to be in the backlog.
  const isInBacklog = cards?.find(({ id }) => id === cardId)?.columnId === BACKLOG_COLUMN;
  // The sessions are keyed by card id. The keys are enough, because a row only asks whether its
  // card has a session.
  const sessionIds = rpc.session.list.useQuery({ slug }, { select: Object.keys }).data;
  const refresh = () => cache.board.getDependencies.invalidate({ slug });
  const stopPicking = () => pick(null);
  // Runs when a request ends, which may be after the user has closed the downstream picker and
  // opened the other one. Reading the current value through the function form leaves a blocker
  // picker open.
  const endAdding = () => pick((now) => (now === "downstream" ? null : now));
  // Adds only cards that wait for this one. The picker for blockers gets no callback for its
  // choice, just `onClose`.
  const add = useAction(rpc.board.addDependency, {
    onDone: () => {
      endAdding();
      return refresh();
    },
    // The picker closes after a failure too, so another attempt starts by opening it again.
    onFailed: (error) => {
      endAdding();
      showToast(errorSentence(error), "error");
    },
  });
  // Both lists share this action, so while one removal runs, the remove buttons in both are
  // disabled.
  const remove = useAction(rpc.board.removeDependency, { onDone: refresh });
  return (
    <section aria-label="Dependencies" className="flex flex-col gap-3">
      <h3 className="text-label font-medium text-muted">Dependencies</h3>
      <div className="grid gap-x-8 gap-y-4 @lg:grid-cols-2">
        <Rows
          sessionIds={sessionIds}
          title="Blocked by"
          empty={isInBacklog ? "Nothing — this card is ready to start." : "Nothing."}
          addLabel="+ Add blocker"
          onAdd={() => pick("blocker")}
          rows={rows?.blockedBy}
          isRemoving={remove.isBusy}
          onRemove={(other) => remove.run({ slug, fromCardId: other, toCardId: cardId })}
        />
        <Rows
          sessionIds={sessionIds}
          title="Blocks"
          empty="No cards are waiting on this one."
          addLabel="+ Add downstream"
          onAdd={() => pick("downstream")}
          rows={rows?.blocks}
          isRemoving={remove.isBusy}
          onRemove={(other) => remove.run({ slug, fromCardId: cardId, toCardId: other })}
        />
      </div>
      {picking === "blocker" && <BlockingCardPicker slug={slug} cardId={cardId} onClose={stopPicking} />}
      {picking === "downstream" && (
        <DownstreamCardPicker
          slug={slug}
          cardId={cardId}
          existingIds={rows?.blocks.map(({ id }) => id) ?? []}
          onCancel={stopPicking}
          onConfirm={(other) => add.run({ slug, fromCardId: cardId, toCardId: other })}
        />
      )}
    </section>
  );
}

interface RowsProps {
  title: string;
  /**
   * Shown only once the rows are loaded and there are none, so it never stands in for a loading
   * state.
   */
  empty: string;
  addLabel: string;
  onAdd: () => void;
  /** The cards to list. Undefined until they are loaded. */
  rows: readonly DependencyRow[] | undefined;
  /** The ids of the cards that have a session. */
  sessionIds: readonly string[] | undefined;
  isRemoving: boolean;
  /**
   * Gets the id of the other card. The parent knows the direction and puts the id on the matching
   * side of the dependency.
   */
  onRemove: (cardId: string) => void;
}

/**
 * Tells undefined `rows` from an empty array: the first shows just the heading with a disabled add
 * button, the second shows `empty`. While `sessionIds` is undefined, cards count as having no
 * session, so a dot may change its tone once they arrive. A row with an empty column shows a dash.
 */
function Rows(props: RowsProps) {
  const { title, empty, addLabel, onAdd, rows, sessionIds, isRemoving, onRemove } = props;
  return (
    <section aria-label={title} className="min-w-0">
      <div className="flex min-h-7 items-center justify-between gap-2">
        <h4>{title}</h4>
        <Button type="button" variant="ghost" size="sm" disabled={!rows} onClick={onAdd} className="-mr-2.5">
          {addLabel}
        </Button>
      </div>
      {rows && rows.length > 0 ? (
        <ul className="divide-y divide-hairline border-y border-hairline">
          {rows.map(({ id, title: name, column }) => (
            <li key={id} className="flex min-h-8 items-center gap-2">
              <StatusDot tone={dependencyTone(column, sessionIds?.includes(id) ?? false)} />
              <span title={name} className="min-w-0 flex-1 truncate">
                {name}
              </span>
              <MonoText className="shrink-0">{column || "—"}</MonoText>
              <IconButton
                label="Remove dependency"
                size="sm"
                disabled={isRemoving}
                onClick={() => onRemove(id)}
              >
                <Icon name="close" className="size-3" />
              </IconButton>
            </li>
          ))}
        </ul>
      ) : (
        rows && <p className="text-label text-faint">{empty}</p>
      )}
    </section>
  );
}
