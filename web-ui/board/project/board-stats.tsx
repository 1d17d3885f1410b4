/*
 * Loads the statistics of one project's board in a single query and lays them out in three
 * sections: work, time and people. BoardStats turns that query into a failure message, a spinner
 * or the sections, and spreads the same answer into People, so no second request is made. People
 * builds both its header and its rows from COLUMNS, which keeps labels and figures in the same
 * order. No state is held here beyond the query itself.
 */
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { formatDateOrNever } from "../../shell/card-texts.js";
import { formatCompactNumber, formatHours, formatUsd } from "../../shell/usage/formats.js";
import { RankedBarChart } from "../../shell/usage/ranked-bar-chart.js";
import { StatTile } from "../../shell/usage/stat-tile.js";
import { StatsSection, StatsWaiting, StatTiles } from "./stats-section.js";

/**
 * Derived from the call's answer, so a renamed or removed field shows up as a type error here and
 * in COLUMNS.
 */
type Stats = RpcOutputs["usage"]["projectStats"];

/** Statistics from the team cloud about the project's board. */
export function BoardStats({ slug }: { slug: string }) {
  // Without retries, a failed request reaches the failure message at once instead of leaving the
  // spinner up during further attempts.
  const { data, error } = rpc.usage.projectStats.useQuery({ slug }, { retry: false });
  // Tested before the data, because the query can hold both after a later read fails. The failure
  // then replaces the older numbers.
  if (error) return <Failure>{`Could not load board stats: ${errorSentence(error)}`}</Failure>;
  if (!data) return <StatsWaiting />;
  const { cards, columns, time, trackedSince } = data;
  return (
    <>
      <StatsSection title="Work">
        <StatTiles>
          <StatTile label="Cards" value={formatCompactNumber(cards.total)} hint="Trash not counted" />
          <StatTile label="Done" value={formatCompactNumber(cards.done)} />
          <StatTile label="Worked with Claude" value={formatCompactNumber(cards.workedWithClaude)} />
        </StatTiles>
        <RankedBarChart
          data={columns.map((column) => ({ name: column.title, value: column.cards }))}
          valueFormatter={formatCompactNumber}
        />
      </StatsSection>
      <StatsSection title="Time">
        <StatTiles>
          <StatTile
            label="Active hours"
            value={formatHours(time.activeMs)}
            hint="Measured Claude time, the same measure as Admin's Hours"
          />
          <StatTile
            label="Card In Progress time"
            value={formatHours(time.cardInProgressMs)}
            hint="Wall-clock time cards sat in In Progress"
          />
          <StatTile label="Tracked since" value={formatDateOrNever(trackedSince)} />
        </StatTiles>
      </StatsSection>
      <StatsSection title="People">
        <People {...data} />
      </StatsSection>
    </>
  );
}

/**
 * Pairs a column's label with the function that makes its cell text, so a new pair adds both the
 * header and the cells. The label also serves as the React key in both places and must therefore
 * be unique. The member's name is not in the list, because it is the row's header cell.
 */
const COLUMNS: readonly [string, (person: Stats["people"][number]) => string][] = [
  ["Active hours", ({ activeMs }) => formatHours(activeMs)],
  ["Cards worked", ({ cardsWorked }) => `${cardsWorked}`],
  ["Sessions", ({ sessions }) => `${sessions}`],
  ["Tokens", ({ tokens }) => formatCompactNumber(tokens)],
  ["Cost", ({ costUsd }) => formatUsd(costUsd)],
  ["Done cards", ({ doneCards }) => `${doneCards}`],
];

/**
 * Shows the table and the note about unmeasured sessions independently: with no people and 2 such
 * sessions, both the empty text and the note appear. Rows are keyed by `tokenHash`, which keeps
 * two members of the same name apart, and by name only where there is no hash.
 */
function People({ people, unmeasuredSessions }: Pick<Stats, "people" | "unmeasuredSessions">) {
  // Only 1 takes the singular. The note is left out at 0, so "0 sessions" is never shown.
  const sessions = unmeasuredSessions === 1 ? "session" : "sessions";
  return (
    <>
      {people.length === 0 ? (
        <p className="text-muted">Nobody has run a Claude session on this project yet.</p>
      ) : (
        <div className="overflow-x-auto rounded-card border border-hairline">
          <table className="w-full">
            <thead>
              <tr className="bg-surface-2 text-label text-muted">
                <th className="px-4 py-2 text-left font-medium">Member</th>
                {COLUMNS.map(([label]) => (
                  <th key={label} className="px-4 py-2 text-right font-medium whitespace-nowrap">
                    {label}
                  </th>
                ))}
              </tr>
            </thead>
            <tbody>
              {people.map((person) => (
                <tr key={person.tokenHash ?? person.name} className="border-t border-hairline">
                  <th
                    scope="row"
                    title={person.name}
                    className="max-w-60 truncate px-4 py-2 text-left font-medium"
                  >
                    {person.name}
                  </th>
                  {COLUMNS.map(([label, textOf]) => (
                    <td key={label} className="digits px-4 py-2 text-right">
                      {textOf(person)}
                    </td>
                  ))}
                </tr>
              ))}
            </tbody>
          </table>
        </div>
      )}
      {unmeasuredSessions > 0 && (
        <p className="text-label text-faint">
          {`${unmeasuredSessions} ${sessions} ran on an agent that does not report cost. Their cost is not included.`}
        </p>
      )}
    </>
  );
}
