/*
 * Shows what the git history says about one repository, with a selector if the project has
 * several. GitStats owns the choice: picking a name changes the query's input, and a spinner
 * stands in until the answer for that repository arrives. An answer holds the list of repositories
 * and a result, which is either statistics for GitSummary or a state that NOTHING_READ explains.
 * GitSummary lays the statistics out as tiles, a monthly chart and two lists made of Part and Row.
 */
import { keepPreviousData } from "@tanstack/react-query";
import { type ReactNode, useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { Failure } from "../../kit/failure.js";
import { type RpcOutputs, rpc } from "../../kit/rpc.js";
import { Select } from "../../kit/select.js";
import { formatDateOrNever } from "../../shell/card-texts.js";
import { useNow } from "../../shell/clock.js";
import { DailyUsageChart } from "../../shell/usage/daily-usage-chart.js";
import { formatCompactNumber } from "../../shell/usage/formats.js";
import { StatTile } from "../../shell/usage/stat-tile.js";
import { monthLabel, repositoryAge, shareText } from "./git-stats-texts.js";
import { StatsSection, StatsWaiting, StatTiles } from "./stats-section.js";

type History = RpcOutputs["project"]["gitStats"];
/**
 * Picks the "ok" member out of the result union, the one whose statistics GitSummary shows.
 */
type HistoryStats = Extract<History["result"], { state: "ok" }>["stats"];

/**
 * Typed over every state except "ok", so a state added to the answer fails the type check until it
 * has a text here.
 */
const NOTHING_READ: Record<Exclude<History["result"]["state"], "ok">, string> = {
  "not-cloned": "This repository is not cloned on this computer, so there is no git history to read.",
  empty: "This repository has no commits yet.",
  timeout: "Reading the git history took longer than 20 seconds and was stopped.",
  "too-large": "The git history is too large to read here.",
};

/** Statistics from the git history, for one of the project's repositories at a time. */
export function GitStats({ slug }: { slug: string }) {
  // Undefined until the user picks. The request then leaves `repo` out, and the selector shows the
  // answer's `selected` instead.
  const [repo, setRepo] = useState<string>();
  // After a new pick, `data` is still the previous repository's answer, marked by
  // `isPlaceholderData`. The mark must be checked before `data` is shown, or one repository's
  // numbers would stand under another's name.
  const { data, error, isPlaceholderData } = rpc.project.gitStats.useQuery(
    { slug, ...(repo !== undefined && { repo }) },
    { placeholderData: keepPreviousData },
  );
  // Keeps the last data, so that the user can still choose a repository while another one is being read or can't be
  // read.
  const [known, setKnown] = useState(data);
  // Sets state during rendering, which React allows for a component's own state: it renders again
  // at once. The comparison with `known` ends the loop, since both are the same object on the next
  // pass. An answer without repositories is not stored, so it can't empty the selector.
  if (data && data !== known && data.repos.length > 0) setKnown(data);
  const repos = known?.repos ?? [];
  // The error comes first, then waiting, then the result, so neither old numbers nor placeholder
  // ones appear beside a failure or a new choice. The selector sits outside that choice and stays
  // usable in each case.
  return (
    <StatsSection
      title="Repository"
      action={
        repos.length > 1 && (
          <div className="w-60 min-w-0">
            <Select
              aria-label="Repository"
              value={repo ?? known?.selected ?? ""}
              onChange={(event) => setRepo(event.target.value)}
            >
              {repos.map((name) => (
                <option key={name} value={name}>
                  {name}
                </option>
              ))}
            </Select>
          </div>
        )
      }
    >
      {error ? (
        <Failure>{`Could not read the git history: ${errorSentence(error)}`}</Failure>
      ) : !data || isPlaceholderData ? (
        <StatsWaiting />
      ) : data.result.state === "ok" ? (
        <GitSummary stats={data.result.stats} />
      ) : (
        <p className="text-muted">{NOTHING_READ[data.result.state]}</p>
      )}
    </StatsSection>
  );
}

function GitSummary({ stats }: { stats: HistoryStats }) {
  // The total includes merges while the contributors' counts leave them out, so the listed commits
  // need not add up to the total.
  const { ref, headSha, lastCommitAt, refFellBack, firstCommitAt, monthly } = stats;
  const now = useNow();
  // Shortens the commit hash to its first 7 characters, enough for git to find the commit in most
  // repositories.
  const source = `Read from ${ref} at ${headSha.slice(0, 7)}. Newest commit without merges ${formatDateOrNever(lastCommitAt)}.`;
  // The chart reads its horizontal value from `day`, so each month is passed under that name:
  // "2026-03" goes in as `day`, and monthLabel turns it into "Mar 2026". A contributor with 12
  // commits and a share of 0.456 is listed as "12 (46%)".
  return (
    <>
      <p className="text-muted">
        {`${source} Nothing was fetched, so commits not yet pulled to this computer are missing.`}
        {refFellBack && " The project's base branch is not in this clone, so this reads HEAD."}
      </p>
      <StatTiles>
        <StatTile
          label="Total commits"
          value={formatCompactNumber(stats.totalCommits)}
          hint="Merges included"
        />
        <StatTile
          label="Contributors"
          value={formatCompactNumber(stats.contributorCount)}
          hint="Bots not counted"
        />
        <StatTile
          label="Age"
          value={repositoryAge(firstCommitAt, now)}
          hint={`First commit ${formatDateOrNever(firstCommitAt)}`}
        />
        <StatTile label="Top contributor share" value={shareText(stats.topShare)} />
        <StatTile label="Active in 30 days" value={formatCompactNumber(stats.active30)} />
        <StatTile label="Active in 90 days" value={formatCompactNumber(stats.active90)} />
      </StatTiles>
      <Part title="Commits per month">
        <DailyUsageChart
          data={monthly.map(({ month, commits }) => ({ day: month, commits }))}
          dataKey="commits"
          valueFormatter={formatCompactNumber}
          xFormatter={monthLabel}
        />
      </Part>
      <div className="grid gap-x-10 gap-y-6 md:grid-cols-2">
        <Part title="Top contributors">
          <ul className="flex flex-col">
            {stats.contributors.map(({ name, email, commits, share }) => (
              <Row key={email} label={name} title={email} value={`${commits} (${shareText(share)})`} />
            ))}
          </ul>
          <p className="text-label text-faint">Counts leave out merge commits.</p>
        </Part>
        <Part title="Most changed files">
          <ul className="flex flex-col">
            {stats.hotspots.map(({ path, commits }) => (
              <Row key={path} label={path} title={path} value={`${commits}`} isPath />
            ))}
          </ul>
        </Part>
      </div>
    </>
  );
}

/**
 * Its heading is one level below the section's title. `min-w-0` lets the part become narrower than
 * its content, which long paths need in order to be cut off instead of widening the grid column.
 */
function Part({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="mt-2 flex min-w-0 flex-col gap-2">
      <h4 className="font-semibold">{title}</h4>
      {children}
    </div>
  );
}

interface RowProps {
  label: string;
  /**
   * Full text for the tooltip: the email for a contributor, and the whole path for a file whose
   * label may be cut off.
   */
  title: string;
  value: string;
  isPath?: boolean;
}

/**
 * Only the label shrinks and is truncated; the value keeps its full width, so a number is never
 * cut.
 */
function Row({ label, title, value, isPath }: RowProps) {
  return (
    <li className="flex min-h-8 items-center justify-between gap-4 border-b border-hairline last:border-b-0">
      <span title={title} className={isPath ? "truncate font-mono text-label" : "truncate"}>
        {label}
      </span>
      <span className="digits shrink-0 text-muted">{value}</span>
    </li>
  );
}
