/*
 * Draws a searchable list of issues in which the user ticks the ones to import. Only the search
 * text is local state; the ticks belong to the parent. A single box and the button for all shown
 * issues both go through `tick`, which builds a new set and hands it to `onTick`. The boxes change
 * once the parent passes that set back as `ticked`.
 */
import { useState } from "react";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { Input } from "../../kit/input.js";
import type { RpcOutputs } from "../../kit/rpc.js";
import { TickBox } from "../../kit/tick-box.js";
import { matchingIssues } from "./import-issues.js";

interface IssueListProps {
  listing: RpcOutputs["integrations"]["listIssues"];
  /**
   * May hold ids that the current search hides. They stay ticked.
   */
  ticked: ReadonlySet<string>;
  onTick: (ticked: ReadonlySet<string>) => void;
}

export function IssueList({ listing, ticked, onTick }: IssueListProps) {
  // Without a count in the listing, zero keeps the note about hidden issues away.
  const { tasks, hiddenCount = 0 } = listing;
  const [search, setSearch] = useState("");
  const shown = matchingIssues(tasks, search);
  // `every` is true for an empty list, so without the length check a search with no matches would
  // turn the button to "Clear".
  const isAllTicked = shown.length > 0 && shown.every(({ id }) => ticked.has(id));
  const tick = (ids: readonly string[], isOn: boolean) => {
    // Starts from a copy, because the parent's set is read-only and ids outside the search must
    // survive. With 1 and 2 ticked and a search that shows 2 and 3, the button gives 1, 2, 3;
    // pressed again, it leaves 1.
    const next = new Set(ticked);
    for (const id of ids) {
      if (isOn) next.add(id);
      else next.delete(id);
    }
    onTick(next);
  };
  // Counts the whole listing, so the number stays the same while the user types.
  const placeholder = `Search ${counted(tasks.length, "task")}…`;
  return (
    <div className="flex flex-col gap-2">
      <div className="flex gap-2">
        <Input
          type="search"
          value={search}
          placeholder={placeholder}
          aria-label={placeholder}
          onChange={(event) => setSearch(event.target.value)}
        />
        <Button
          type="button"
          disabled={shown.length === 0}
          onClick={() =>
            tick(
              shown.map(({ id }) => id),
              !isAllTicked,
            )
          }
        >
          {isAllTicked ? "Clear" : "Select all"}
        </Button>
      </div>
      {hiddenCount > 0 && (
        <p className="text-label text-faint">
          {`${hiddenCount} already on the board ${hiddenCount === 1 ? "is" : "are"} hidden. Tickets that changed since they were imported still show, marked as updated.`}
        </p>
      )}
      {shown.length === 0 ? (
        <p className="text-muted wrap-anywhere">{`No tasks match "${search.trim()}".`}</p>
      ) : (
        <ul className="max-h-80 overflow-y-auto rounded-control border border-hairline p-1">
          {shown.map(({ id, title, state }) => (
            <li key={id}>
              <label className="flex min-h-8 cursor-pointer items-start gap-2.5 rounded-control px-2.5 py-1.5 transition-colors hover:bg-surface-2">
                <TickBox
                  checked={ticked.has(id)}
                  onChange={(event) => tick([id], event.target.checked)}
                  className="mt-0.5"
                />
                <span className="min-w-0">
                  <span className="block wrap-anywhere">{title}</span>
                  <span className="block text-label text-faint">
                    {`#${id}`}
                    {state === "updated" && <span className="text-warn"> · Updated since import</span>}
                  </span>
                </span>
              </label>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
