/*
 * Merges two records of one run into groups of facts for display: the team cloud's events and this
 * machine's item lines. Titles for events come first, then each event opens or joins a group, and
 * after that the item lines add facts, titles and failures. The groups sit in a map that the
 * helpers change in place. The order matters, because the item lines must see which groups the
 * events have opened.
 */
import { textOf } from "../../../common/json.js";
import type {
  BrainLoadItemLine,
  BrainLoadOutcome,
  RunDetailGroup,
  RunFact,
} from "../../../common/records/brain-load.js";
import type { RunEvent } from "./brain-load-client.js";

const DROPPED = "dropped:";

const ACTIONS: Readonly<Record<string, string>> = {
  ADD: "added",
  UPDATE: "updated",
  SUPERSEDE: "replaced",
  NOOP: "known",
  "NOOP:blocked": "blocked",
};

/**
 * The position in this list is the order in which the parts are shown.
 */
const PARTS = ["source", "unrecorded", "undo"] as const;

/**
 * Returns what a run did, grouped by source. Adds this machine's notes to the team cloud's record, because older clouds
 * leave out titles or whole kinds of events.
 */
export function runGroups(
  events: readonly RunEvent[],
  itemLines: readonly BrainLoadItemLine[],
): RunDetailGroup[] {
  const groups = new Map<string, RunDetailGroup>();
  const titles = titlesFor(events, itemLines);
  for (const event of events) {
    const group = groupOf(groups, event);
    const { sourceUrl, sourceDate } = event.detail ?? {};
    // The detail's values are checked before use. Only an https link is taken, and the first link
    // and the first date of a group stay.
    if (typeof sourceUrl === "string" && sourceUrl.startsWith("https://")) group.url ??= sourceUrl;
    if (typeof sourceDate === "string") group.date ??= sourceDate;
    group.facts.push(factOf(event, titles.get(event) ?? null));
  }
  for (const line of itemLines) addLine(groups, line, events);
  // The sort is stable, so groups within a part keep the order in which they were opened.
  return [...groups.values()].toSorted((a, b) => PARTS.indexOf(a.part) - PARTS.indexOf(b.part));
}

function groupOf(
  groups: Map<string, RunDetailGroup>,
  { sourceKey, actor, detail }: RunEvent,
): RunDetailGroup {
  const title = textOf(detail?.sourceTitle);
  if (sourceKey) return openGroup(groups, sourceKey, "source", title);
  // Events without a source share one group for each part, with the part's name as the key. What a
  // person did counts as an undo.
  const part = actor?.kind === "person" ? "undo" : "unrecorded";
  return openGroup(groups, part, part, title);
}

function openGroup(
  groups: Map<string, RunDetailGroup>,
  key: string,
  part: RunDetailGroup["part"],
  title: string,
): RunDetailGroup {
  // The part is in the ID, so a source can't share a group with the events that have no source.
  const id = `${part}:${key}`;
  const known = groups.get(id);
  if (known) return known;
  const kind = part === "source" ? (key.startsWith("gmail:") ? "email" : "document") : null;
  const group: RunDetailGroup = { key, part, kind, title, url: null, date: null, facts: [], failed: null };
  groups.set(id, group);
  return group;
}

function factOf(event: RunEvent, title: string | null): RunFact {
  const { id, action, memoryId, matchId, text, detail, backfilled } = event;
  return {
    id,
    action,
    memoryId: memoryId ?? null,
    matchId: matchId ?? null,
    title: event.title ?? title,
    text: text ?? null,
    detail: detail ?? {},
    backfilled: backfilled === true,
  };
}

/** Returns titles for events that have none, from this machine's notes about the same source. */
function titlesFor(
  events: readonly RunEvent[],
  itemLines: readonly BrainLoadItemLine[],
): Map<RunEvent, string> {
  // The keys are the event objects themselves, so the lookup must use the same objects that were
  // passed in here.
  const titles = new Map<RunEvent, string>();
  for (const { key, entries } of itemLines) {
    const ofSource = events.filter(({ sourceKey }) => sourceKey === key);
    const refused = ofSource.filter(({ action, backfilled }) => action === "refused" && !backfilled);
    // This is a new array, so taking notes out of it leaves the line's entries as they are.
    const pool = entries.filter(({ outcome }) => outcome.startsWith(DROPPED));
    // Removes the first note that fits and returns it, so that one note can't give its title to
    // two events.
    const take = (fits: (outcome: BrainLoadOutcome) => boolean) => {
      const index = pool.findIndex(fits);
      return index < 0 ? undefined : pool.splice(index, 1)[0];
    };
    const isReasonOf = (event: RunEvent, { outcome }: BrainLoadOutcome) =>
      outcome === `${DROPPED}${textOf(event.detail?.reason)}`;
    // First take out the notes of the events that have a title, so that no other event gets them.
    for (const event of refused) {
      if (event.title) take((entry) => isReasonOf(event, entry) && entry.title === event.title);
    }
    // Say two notes have the same reason and the titles A and B. If one event already has title A,
    // its note is gone by now, and the event without a title gets B.
    for (const event of refused) {
      if (event.title) continue;
      const found = take((entry) => isReasonOf(event, entry));
      if (found) titles.set(event, found.title);
    }
    const skipped = entries.filter(({ outcome }) => outcome === "NOOP" || outcome.startsWith(DROPPED));
    for (const event of ofSource) {
      if (!event.backfilled || event.title) continue;
      // The number after the last colon of a backfilled event's ID is a position in the skipped
      // list: an ID that ends in ":2" means the third entry. If that isn't a valid position, there
      // is no entry and the event stays without a title.
      const entry = skipped[Number(event.id.slice(event.id.lastIndexOf(":") + 1))];
      if (!entry) continue;
      // The position alone isn't enough. The entry's outcome must also agree with the event, or
      // the title could belong to another fact.
      const fits = event.action === "known" ? entry.outcome === "NOOP" : isReasonOf(event, entry);
      if (fits && ["known", "refused"].includes(event.action)) titles.set(event, entry.title);
    }
  }
  return titles;
}

/** Adds the facts of this machine's notes that the team cloud's events don't contain. */
function addLine(
  groups: Map<string, RunDetailGroup>,
  line: BrainLoadItemLine,
  events: readonly RunEvent[],
): void {
  const { key, title, status, reason, entries } = line;
  const facts = missingFacts(line, events);
  const isFailed = status.startsWith("failed");
  // A line is left out only if it has entries and the events already cover them. A failed line, or
  // one without entries, gets a group even with no facts to show.
  if (facts.length === 0 && !isFailed && entries.length > 0 && !groups.has(`source:${key}`)) return;
  const group = openGroup(groups, key, "source", title);
  // The title from the events wins. The note's title only fills an empty one.
  group.title ||= title;
  group.facts.push(...facts);
  if (isFailed) group.failed = { permanent: status === "failed-permanent", reason: reason ?? "" };
}

function missingFacts({ key, entries }: BrainLoadItemLine, events: readonly RunEvent[]): RunFact[] {
  const has = (action: string) => events.some((event) => event.action === action);
  // These checks look at the events of the whole run, not just this source. One event of a kind
  // shows that the cloud reports that kind, so the notes about it aren't needed.
  const knowsKnown = has("known") || has("blocked");
  const knowsRefused = has("refused");
  // Blocked notes are matched by number: with two blocked events and three such notes for this
  // source, only the third note becomes a fact.
  let blockedLeft = events.filter(
    ({ action, sourceKey }) => action === "blocked" && sourceKey === key,
  ).length;
  return entries.flatMap(({ title, outcome }, index) => {
    const isDropped = outcome.startsWith(DROPPED);
    // Without any events, each note becomes a fact.
    if (events.length > 0) {
      if (outcome === "NOOP:blocked") {
        if (blockedLeft-- > 0) return [];
      } else if (outcome === "NOOP" ? knowsKnown : !isDropped || knowsRefused) return [];
    }
    const isBlocked = outcome === "NOOP:blocked";
    return [
      {
        id: `${key}:${index}`,
        action: isDropped ? "refused" : (ACTIONS[outcome] ?? outcome),
        memoryId: null,
        matchId: null,
        title: isBlocked ? null : title,
        text: null,
        detail: isDropped ? { reason: outcome.slice(DROPPED.length) } : {},
        backfilled: false,
      },
    ];
  });
}
