/*
 * Draws release notes week by week, with a row of buttons that filters them by type. ReleaseNotes
 * keeps the chosen type and hands it to groupReleasesByWeek, whose weeks hold cards, which are all
 * shown, and rows, which are cut short at first. The box for the running release is built from the
 * unfiltered releases, so it stays the same whichever filter is chosen. Buttons, badges and
 * summaries take their wording from one shared table.
 */
import { useState } from "react";
import {
  groupReleasesByWeek,
  type Release,
  type ReleasedEntry,
  type ReleaseEntryType,
  type ReleaseWeek,
  releaseEntryTypes,
} from "../../../common/release-notes.js";
import { Badge } from "../../kit/badge.js";
import { Button } from "../../kit/button.js";
import { classNames } from "../../kit/class-names.js";
import { counted } from "../../kit/counted.js";
import { ExternalLink } from "../../kit/external-link.js";
import type { Tone } from "../../kit/tone.js";

/**
 * Because this is a Record over ReleaseEntryType, adding a type without a label and tone here
 * doesn't compile. The labels are written for buttons and badges; summarizeWeek puts them in lower
 * case.
 */
const entryTypes: Record<ReleaseEntryType, { label: string; tone: Tone }> = {
  new: { label: "New", tone: "done" },
  improved: { label: "Improved", tone: "accent" },
  fixed: { label: "Fixed", tone: "neutral" },
  security: { label: "Security", tone: "blocked" },
};

type TypeFilter = ReleaseEntryType | "all";
/**
 * The order here is the order of the buttons. Security has no button of its own, though its label
 * is still used by badges and summaries.
 */
const filters: readonly TypeFilter[] = ["all", "new", "improved", "fixed"];

/** Each week shows only this many fixes and security notes until the user asks for all. */
const SHOWN_ROWS = 3;

/** The address of the maker's page with all releases, as set at build time. If it isn't set, there is no link. */
const FULL_CHANGELOG: string | undefined = import.meta.env.VITE_CHANGELOG_URL;

export interface ReleaseNotesProps {
  releases: readonly Release[];
  /** The running version. */
  current: string;
  /**
   * Asks for the link to all releases, which still appears only if its address was set at build
   * time.
   */
  hasFullLink?: boolean;
}

export function ReleaseNotes({ releases, current, hasFullLink = false }: ReleaseNotesProps) {
  // The type is also part of each week's key, so choosing another filter mounts the weeks anew and
  // shortens any list that the user had expanded.
  const [type, setType] = useState<TypeFilter>("all");
  const weeks = groupReleasesByWeek(releases, { type, query: "" });
  // Undefined if the given releases don't include the running version. The box at the top is then
  // left out, as it is for a running release without entries.
  const running = releases.find(({ version }) => version === current);
  return (
    <div className="flex flex-col gap-5">
      {running && running.entries.length > 0 && <RunningRelease release={running} />}
      {/* biome-ignore lint/a11y/useSemanticElements: these buttons aren't form fields. */}
      <div role="group" aria-label="Show" className="flex flex-wrap gap-1.5">
        {filters.map((name) => (
          <Button
            key={name}
            type="button"
            size="sm"
            aria-pressed={name === type}
            onClick={() => setType(name)}
          >
            {name === "all" ? "All" : entryTypes[name].label}
          </Button>
        ))}
      </div>
      {weeks.map((week) => (
        <Week key={`${type} ${week.label} ${week.versions}`} week={week} />
      ))}
      {weeks.length === 0 && <p className="text-muted">No changes of this type.</p>}
      {hasFullLink && FULL_CHANGELOG && (
        <ExternalLink href={FULL_CHANGELOG} className="self-start text-accent hover:underline">
          {`Open the full changelog on ${new URL(FULL_CHANGELOG).host} →`}
        </ExternalLink>
      )}
    </div>
  );
}

function RunningRelease({ release }: { release: Release }) {
  // If no entry is marked as a highlight, the box lists all entries instead. It can't be empty,
  // because ReleaseNotes renders it only for a release that has entries.
  const highlights = release.entries.filter(({ highlight }) => highlight);
  return (
    <section className="rounded-card bg-surface-2 px-4 py-3">
      <h5 className="font-semibold">{`You run ${release.version}`}</h5>
      {release.headline && <p className="mt-0.5 text-muted">{release.headline}</p>}
      <ul className="mt-2.5 flex flex-col gap-1.5">
        {(highlights.length > 0 ? highlights : release.entries).map(({ id, type, title }) => (
          <li key={id} className="flex items-start gap-2">
            <TypeBadge type={type} />
            <span className="min-w-0">{title}</span>
          </li>
        ))}
      </ul>
    </section>
  );
}

function Week({ week }: { week: ReleaseWeek }) {
  // This only goes from false to true: the button disappears once all rows are shown, and there is
  // no other control that shortens the list.
  const [isWhole, setWhole] = useState(false);
  const rows = isWhole ? week.rows : week.rows.slice(0, SHOWN_ROWS);
  // With 8 rows, 3 are shown and the button reads "+ 5 more". With 3 rows or fewer this is 0 and
  // there is no button. Cards don't count, because none of them are hidden.
  const hidden = week.rows.length - rows.length;
  return (
    <section>
      <h5 className="font-semibold">{week.label}</h5>
      <p className="digits text-label text-faint">{summarizeWeek(week)}</p>
      <ul className="-mx-1 mt-2.5 flex flex-col gap-1">
        {week.cards.map((found) => (
          <li key={keyOf(found)}>
            <EntryCard {...found} />
          </li>
        ))}
        {rows.map((found) => (
          <li key={keyOf(found)} title={found.entry.summary} className="flex items-start gap-2 px-1 py-1">
            <EntryHead {...found} />
          </li>
        ))}
      </ul>
      {hidden > 0 && (
        <Button type="button" size="sm" variant="ghost" onClick={() => setWhole(true)}>
          {`+ ${hidden} more`}
        </Button>
      )}
    </section>
  );
}

/** Returns a summary such as "2 releases · 3 new · 1 fixed". */
export function summarizeWeek({ releases, counts }: Pick<ReleaseWeek, "releases" | "counts">): string {
  // Starting from releaseEntryTypes and not from the keys of counts fixes the order of the parts.
  // Counts of 3 new, 0 improved, 1 fixed and 2 security leave three parts after the number of
  // releases.
  const types = releaseEntryTypes.filter((type) => counts[type] > 0);
  return [
    counted(releases.length, "release"),
    ...types.map((type) => `${counts[type]} ${entryTypes[type].label.toLowerCase()}`),
  ].join(" · ");
}

/**
 * One week can mix entries of several releases, so the version is added in case two releases use
 * the same entry id.
 */
const keyOf = ({ release, entry }: ReleasedEntry) => `${release.version} ${entry.id}`;

/** An entry whose summary is shortened to one line until the user clicks it. */
function EntryCard(found: ReleasedEntry) {
  const [isOpen, setOpen] = useState(false);
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={() => setOpen(!isOpen)}
      className="w-full rounded-control px-1 py-1.5 text-left transition-colors hover:bg-surface-2"
    >
      <span className="flex items-start gap-2">
        <EntryHead {...found} />
      </span>
      <span className={classNames("mt-0.5 block text-muted", isOpen ? "note-width" : "truncate")}>
        {found.entry.summary}
      </span>
    </button>
  );
}

/**
 * Returns a fragment without a container, because both callers supply their own flex box: a list
 * item for rows and a span inside the button for cards.
 */
function EntryHead({ entry, release }: ReleasedEntry) {
  return (
    <>
      <TypeBadge type={entry.type} />
      <span className="digits shrink-0 text-faint">{release.version}</span>
      <span className="min-w-0 font-medium">{entry.title}</span>
    </>
  );
}

function TypeBadge({ type }: { type: ReleaseEntryType }) {
  const { label, tone } = entryTypes[type];
  return <Badge tone={tone}>{label}</Badge>;
}
