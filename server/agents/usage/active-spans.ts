import { type ConversationEntry, userWords } from "../conversation/entry.js";

/** In milliseconds since the epoch. */
export type Span = [start: number, end: number];

/** When the user and the agent were working on one day (UTC). */
export interface ActiveDay {
  /** "YYYY-MM-DD". */
  day: string;
  spans: Span[];
}

const PROMPT_SLACK_MS = 2_000;
const MAX_WAIT_MS = 300_000;
const MAX_EVENT_GAP_MS = 1_800_000;
const DAY_MS = 86_400_000;

/** Collects the times of activity in a conversation, entry by entry. */
export class TranscriptActivity {
  readonly #events: number[] = [];
  readonly #prompts: number[] = [];
  readonly #turns: Span[] = [];

  add(entry: ConversationEntry): void {
    const { at, turnMs } = entry;
    const time = Date.parse(at);
    if (entry.isSidechain || Number.isNaN(time)) return;
    this.#events.push(time);
    if (!entry.isSummary && userWords(entry) !== null) this.#prompts.push(time);
    if (turnMs !== null && turnMs >= 0) this.#turns.push([time - turnMs, time]);
  }

  days(): ActiveDay[] {
    const events = this.#events.toSorted((a, b) => a - b);
    const prompts = this.#prompts.toSorted((a, b) => a - b);
    if (prompts.length === 0) return [];
    const { spans, windows } = turnSpans(
      this.#turns.toSorted((a, b) => a[1] - b[1]),
      prompts,
    );
    spans.push(...promptSpans(prompts, windows, events));
    return splitByDay(joinSpans([...spans, ...idlePadding(spans.sort(byStart))]));
  }
}

/**
 * Returns a span for each finished turn. It starts with the prompt, but at most `MAX_WAIT_MS` before the agent began.
 * `windows` are the same turns, but always start with the prompt, to find prompts whose turn was never finished.
 */
function turnSpans(turns: readonly Span[], prompts: readonly number[]): { spans: Span[]; windows: Span[] } {
  const spans: Span[] = [];
  const windows: Span[] = [];
  let previousEnd = Number.NEGATIVE_INFINITY;
  for (const [start, end] of turns) {
    const latest = prompts[countUpTo(prompts, start + PROMPT_SLACK_MS) - 1];
    const prompt = latest !== undefined && latest > previousEnd ? latest : start;
    const wait = Math.max(0, start - prompt);
    spans.push([start - Math.min(wait, MAX_WAIT_MS), end]);
    windows.push([prompt, end]);
    previousEnd = end;
  }
  return { spans, windows };
}

/** Returns a span for each prompt whose turn was never finished. It ends when the agent went silent. */
function promptSpans(
  prompts: readonly number[],
  windows: readonly Span[],
  events: readonly number[],
): Span[] {
  const spans: Span[] = [];
  for (const [index, prompt] of prompts.entries()) {
    if (windows.some(([start, end]) => prompt >= start - PROMPT_SLACK_MS && prompt <= end)) continue;
    const next = prompts[index + 1] ?? Number.POSITIVE_INFINITY;
    let end = prompt;
    for (let at = countUpTo(events, prompt); at < events.length; at++) {
      const event = events[at] ?? next;
      if (event >= next || event > end + MAX_EVENT_GAP_MS) break;
      end = event;
    }
    if (end > prompt) spans.push([prompt, end]);
  }
  return spans;
}

/**
 * Returns the pause after each span but the last, up to `MAX_WAIT_MS`, because users read what the agent wrote before
 * they continue.
 */
function idlePadding(spans: readonly Span[]): Span[] {
  return spans.flatMap(([, end], index): Span[] => {
    const next = spans[index + 1]?.[0] ?? end;
    return next > end ? [[end, Math.min(next, end + MAX_WAIT_MS)]] : [];
  });
}

/** Merges overlapping spans. Otherwise their minutes would count twice. */
function joinSpans(spans: Span[]): Span[] {
  const joined: Span[] = [];
  for (const [start, end] of spans.sort(byStart)) {
    const last = joined.at(-1);
    if (last && start <= last[1]) last[1] = Math.max(last[1], end);
    else joined.push([start, end]);
  }
  return joined;
}

function splitByDay(spans: readonly Span[]): ActiveDay[] {
  const days = new Map<string, Span[]>();
  for (const [start, end] of spans) {
    for (let from = start; from < end; ) {
      const until = Math.min(end, (Math.floor(from / DAY_MS) + 1) * DAY_MS);
      const day = new Date(from).toISOString().slice(0, 10);
      days.set(day, [...(days.get(day) ?? []), [from, until]]);
      from = until;
    }
  }
  return [...days].map(([day, pieces]) => ({ day, spans: pieces }));
}

function byStart(a: Span, b: Span): number {
  return a[0] - b[0];
}

/** Returns how many of the sorted times are at or before the limit. */
function countUpTo(times: readonly number[], limit: number): number {
  let low = 0;
  let high = times.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((times[middle] ?? limit) <= limit) low = middle + 1;
    else high = middle;
  }
  return low;
}
