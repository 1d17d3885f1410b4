import { isObject, type JsonObject } from "../../../common/json.js";

interface Segment {
  start: string;
  end: string | null;
}

/**
 * Converts the time of older records. They have plain time spans and a single time up to which everything was logged. A
 * span that contains this time becomes two entries, of which only the first one is logged.
 */
export function migrateTimeSegments(raw: JsonObject): JsonObject {
  const { timeSegments, timeLoggedThrough, ...record } = raw;
  if (!Array.isArray(timeSegments)) return raw;
  if (Array.isArray(record.timeEntries)) return record;
  const loggedThrough = typeof timeLoggedThrough === "string" ? timeLoggedThrough : null;
  const timeEntries = timeSegments
    .filter(isSegment)
    .flatMap((segment, index) => entriesOf(segment, `mig-${index}`, loggedThrough));
  const running = timeEntries.find((entry) => entry.end === null);
  return { ...record, timeEntries, ...(running && { activeTimeEntryId: running.id }) };
}

function isSegment(value: unknown): value is Segment {
  return isObject(value) && typeof value.start === "string";
}

function entriesOf({ start, end: endOrNone }: Segment, id: string, loggedThrough: string | null) {
  const end = endOrNone ?? null;
  const entry = (id: string, start: string, end: string | null, loggedAt: string | null) => ({
    id,
    start,
    end,
    overrideMs: null,
    source: "run",
    loggedAt,
  });
  if (loggedThrough === null || start >= loggedThrough) return [entry(id, start, end, null)];
  if (end === null) return [entry(id, loggedThrough, null, null)];
  if (end <= loggedThrough) return [entry(id, start, end, loggedThrough)];
  return [entry(id, start, loggedThrough, loggedThrough), entry(`${id}-b`, loggedThrough, end, null)];
}

/** Converts the single checklist of older records to a note. */
export function migrateChecklistNote(raw: JsonObject): JsonObject {
  if (!("checklist" in raw)) return raw;
  const { checklist, ...record } = raw;
  if (!Array.isArray(checklist) || checklist.length === 0) return record;
  const items = checklist.filter(isObject);
  const note = {
    id: `checklist-${items[0]?.id}`,
    title: "Checklist",
    kind: "checklist",
    text: "",
    items: checklist,
    createdAt: items
      .map((item) => String(item.createdAt))
      .sort()
      .at(0),
  };
  return { ...record, notes: [...(Array.isArray(record.notes) ? record.notes : []), note] };
}
