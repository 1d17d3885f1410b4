/*
 * Generates Cowork items, projects and a board with cards and sessions, and writes them as JSON
 * files below a data directory. Items and projects follow from their index and a fixed date, not
 * from the clock or chance, so the same amounts give the same ones again. The items are made
 * first, and the board is then derived from those that link to a card, which keeps both sides
 * consistent. The caller gets the items and projects back to compare with.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { COWORK_PROJECT_NAME, COWORK_REPO_FOLDER } from "../../common/cowork/cowork-project.js";
import { defaultColumns } from "../../common/records/columns.js";
import type { CoworkerItem, CoworkerProject } from "../../common/records/cowork.js";
import type { SessionRecord, SessionState } from "../../common/records/session.js";
import { newCard } from "../../server/store/board/new-card.js";

export interface CoworkAmounts {
  items?: number;
  /** How many items have a card. */
  linked?: number;
  /** The number of marketing plans, each 80 kB. */
  plans?: number;
  projects?: number;
}

export interface CoworkData {
  items: CoworkerItem[];
  projects: CoworkerProject[];
}

/** The project whose board has the cards. */
export const COWORK_SLUG = "cowork";

/**
 * Doesn't contain `marketing-plan`, so only the `plans` amount decides how many of those there
 * are.
 */
const types = [
  ...["chat", "email", "research", "content", "marketing", "dna", "security", "seo", "ads", "proposal"],
  ...["dev", "studio", "wpdeploy", "site-update", "marketing-email", "social-plan", "email-plan", "ads-plan"],
];
const titles = [
  "Rechnungsversandbestätigungen für die Donaudampfschifffahrtsgesellschaft neu formulieren und übersetzen",
  "🚀 https://www.example.com/preise/",
  "2025 budget",
  "👩🏽‍💻 Onboarding mail for new colleagues",
  "Wettbewerbsanalyse: Bäckereien in Königshofen",
  "Follow up on the offer",
  "https://example.com/a/very/long/address/without/any/blank/that/has/to/break/somewhere",
];
const names = ["Frühjahrskampagne", "Bakery", "Website relaunch", "🎄 Weihnachten", "Hiring"];
/** Columns and session states for the cards. */
const states: readonly [columnId: string, session: SessionState | null][] = [
  ["in-progress", null],
  ["review", "review"],
  ["in-progress", "paused"],
  ["done", "completed"],
  ["in-progress", "failed"],
];
/**
 * The filler text has 6 characters and `repeat` rounds its count down, so a plan gets 13,333
 * repetitions, or 79,998 characters.
 */
const PLAN_BYTES = 80_000;

/**
 * Counts back from a fixed day, so a higher index means an older entry. Months start at 0 here:
 * `at(24)` is midnight UTC on 29 November 2026.
 */
const at = (hours: number) => new Date(Date.UTC(2026, 10, 30) - hours * 3_600_000).toISOString();
/**
 * Hexadecimal with leading zeros, for example `000000ff` for 255. Project ids use 7 digits after
 * their `p` and so have 8 characters too.
 */
const idOf = (index: number, digits = 8) => index.toString(16).padStart(digits, "0");

/**
 * Starts over at the end of the list: with the 7 titles, index 9 gives the third. An empty list
 * throws.
 */
function pick<Value>(list: readonly Value[], index: number): Value {
  const value = list[index % list.length];
  if (value === undefined) throw new Error("The list is empty.");
  return value;
}

function save(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, JSON.stringify(value, null, 2));
}

/** Fills a data directory with what a user has asked of Cowork in a year. Its server must not be running. */
export function fillCowork(dataDir: string, amounts: CoworkAmounts = {}): CoworkData {
  const { items: count = 500, linked = 250, plans = 50, projects: projectCount = 10 } = amounts;
  // The first five projects have plain names. Later ones reuse them with their index, such as
  // "Bakery 6".
  const projects = Array.from({ length: projectCount }, (_, index) => ({
    id: `p${idOf(index, 7)}`,
    name: index < names.length ? pick(names, index) : `${pick(names, index)} ${index}`,
    createdAt: at(index),
    updatedAt: at(index),
  }));
  // Chooses `wanted` items, evenly spread over the list.
  const isOneOf = (index: number, wanted: number) =>
    Math.floor(((index + 1) * wanted) / count) > Math.floor((index * wanted) / count);
  const items = Array.from({ length: count }, (_, index) => {
    // With the default amounts, cards go to the odd indexes, and plans to 9, 19, 29 and so on. So
    // each plan has a card then.
    const hasCard = isOneOf(index, linked);
    const isPlan = isOneOf(index, plans);
    // Every third item asks for a project, by the last decimal digit of its index. With fewer than
    // 10 projects, some of these find none and stay without; projects after the tenth get no
    // items.
    return itemOf(index, {
      hasCard,
      isPlan,
      projectId: index % 3 === 0 ? projects[index % 10]?.id : undefined,
    });
  });
  // Index 0 is the newest, so the files begin with the oldest entry. `toReversed` makes a copy,
  // which leaves the returned lists with the newest first.
  save(join(dataDir, "coworker/items.json"), items.toReversed());
  save(join(dataDir, "coworker/projects.json"), projects.toReversed());
  saveBoard(dataDir, items);
  return { items, projects };
}

interface Kind {
  hasCard: boolean;
  isPlan: boolean;
  projectId: string | undefined;
}

function itemOf(index: number, { hasCard, isPlan, projectId }: Kind): CoworkerItem {
  const type = isPlan ? "marketing-plan" : pick(types, index);
  const start = pick(titles, index);
  // From the second round on, the index keeps titles apart: index 9 gives "2025 budget 9".
  // Addresses get it without a blank, so that they stay in one piece.
  const title = index < titles.length ? start : `${start}${start.includes("://") ? "" : " "}${index}`;
  // Goes into the item's output, so that a search can aim at one item. In a search for parts of
  // words, `needle1` also matches `needle10`.
  const word = `needle${index}`;
  // Spreading false adds nothing, so optional fields exist only where they apply. Without a card,
  // item 10 has a mail draft, item 11 an exported file, and item 12 no links at all. Items 7, 47,
  // 87 and so on are pinned.
  return {
    id: idOf(index),
    type,
    title,
    input: { prompt: `Please do this: ${title}`, brief: "As agreed in the call." },
    status: hasCard ? "handed-off" : pick(["ready", "done", "failed", "exported", "working"], index),
    ...(hasCard && { links: { boardProjectSlug: COWORK_SLUG, boardCardId: idOf(index) } }),
    ...(!hasCard && index % 5 === 0 && { links: { gmailDraftId: `r${index}` } }),
    ...(!hasCard &&
      index % 5 === 1 && { links: { exports: [{ kind: "docx", ref: `result-${index}.docx` }] } }),
    output: isPlan
      ? { title, executiveSummary: word, channels: "Plan. ".repeat(PLAN_BYTES / 6) }
      : {
          title,
          body: `The result speaks of ${word}.\n\n- one\n- two`,
          ...(type === "research" && {
            sources: [{ url: `https://example.com/${index}`, title: "A source" }],
          }),
        },
    ...(index % 40 === 7 && { pinned: true }),
    ...(projectId && { projectId }),
    createdAt: at(index),
    updatedAt: at(index),
  };
}

function saveBoard(dataDir: string, items: readonly CoworkerItem[]): void {
  const linked = items.filter(({ links }) => links?.boardCardId);
  const workspacePath = join(dataDir, COWORK_REPO_FOLDER);
  // Here `index` counts the linked items only, so the states take turns from card to card. A card
  // has the same id as its item, which is what the item's `boardCardId` refers to.
  const cards = linked.map(({ id, title, createdAt }, index) => ({
    ...newCard(id, {
      title,
      prompt: title,
      isolation: "worktree",
      baseRef: "cowork-base",
      columnId: pick(states, index)[0],
    }),
    createdAt,
    updatedAt: createdAt,
  }));
  // Goes through the same list with the same index as the cards, so that session and column fit
  // together: the third card is in progress with a paused session. A card without a state adds no
  // entry.
  const sessions = linked.flatMap(({ id, createdAt: time }, index): [string, SessionRecord][] => {
    const [, state] = pick(states, index);
    if (!state) return [];
    return [
      [
        id,
        {
          ...{ taskId: id, state, pid: null, workspacePath, exitCode: null, latestActivity: null },
          ...{ startedAt: time, updatedAt: time, lastOutputAt: time, checkpoint: null },
          ...{ claudeSessionId: null, claudeSessionCapturedAt: null },
        },
      ],
    ];
  });
  // The folder is named after the slug that the items give as `boardProjectSlug`; with another
  // name, their links would lead nowhere.
  const folder = join(dataDir, "projects", COWORK_SLUG);
  save(join(folder, "board.json"), { columns: defaultColumns(), dependencies: [], cards });
  save(join(folder, "sessions.json"), Object.fromEntries(sessions));
  save(join(folder, "meta.json"), {
    ...{ id: "c0ffee0000000001", name: COWORK_PROJECT_NAME, repoPath: workspacePath },
    ...{ createdAt: at(0), updatedAt: at(0), position: 0 },
  });
}
