import { beforeEach, describe, expect, it, vi } from "vitest";
import type { ReviewComment } from "../../../common/reviews/comment.js";
import { groupReviewThreads } from "../../../common/reviews/threads.js";
import { dayTimeText } from "../../shell/dates.js";
import {
  type CommentFilter,
  countByWhen,
  countByWho,
  filterComments,
  groupComments,
  type ProjectComment,
} from "./all-comments.js";
import { commentAge } from "./comment-age.js";
import { countNew, markSeen, readSeenMarker } from "./seen-marker.js";

const NOW = Date.parse("2026-03-10T12:00:00Z");
const at = (hoursAgo: number) => new Date(NOW - hoursAgo * 3_600_000).toISOString();

it.each([
  [59 / 3600, "just now"],
  [90 / 3600, "2m ago"],
  [23.4, "23h ago"],
  [6 * 24, "6d ago"],
  [8 * 24, dayTimeText(at(8 * 24))],
])("formats the age of a comment from %d hours ago", (hours, text) => {
  expect(commentAge(at(hours), NOW)).toBe(text);
});

function review(id: string, root: string | null, hoursAgo: number, kind = "client"): ReviewComment {
  return {
    ...{ id, thread_root_id: root, created_at: at(hoursAgo), author_kind: kind === "client" ? kind : "team" },
    ...{ project_slug: "site", client_slug: "acme", design_card_id: "c1", version: 1, status: "active" },
    ...{ author_name: "Ann", body: id },
  };
}

it("groups a client's comments into threads", () => {
  const comments = [
    review("old", null, 9),
    review("late", "old", 1),
    review("new", null, 2),
    review("early", "old", 8),
    review("lost", "gone", 1),
  ];
  const threads = groupReviewThreads(comments).map(({ root, replies }) => [
    root.id,
    ...replies.map(({ id }) => id),
  ]);
  expect(threads).toEqual([["new"], ["old", "early", "late"]]);
});

describe("the marker for seen comments", () => {
  const design = { projectSlug: "site", designCardId: "c1", version: 2 };
  const stored = new Map<string, string>();
  beforeEach(() => {
    stored.clear();
    vi.useFakeTimers({ now: NOW });
    vi.stubGlobal("localStorage", {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, text: string) => stored.set(key, text),
    });
    return () => {
      vi.useRealTimers();
      vi.unstubAllGlobals();
    };
  });

  it("treats all comments as seen on the first visit, and counts later ones as new once", () => {
    const known = [review("a", null, 5)];
    const first = readSeenMarker(design);
    markSeen(design, known);
    expect(countNew(known, first)).toBe(0);

    const more = [...known, review("b", "a", -1), review("c", "a", -2, "team")];
    markSeen(design, more);
    expect(countNew(more, first)).toBe(1);
    expect(countNew(more, readSeenMarker(design))).toBe(0);
    expect([...stored]).toEqual([["voxbury:reviewSeen:site:c1:v2", at(-1)]]);
  });

  it("works without storage", () => {
    vi.stubGlobal("localStorage", {
      getItem: () => {
        throw new Error("forbidden");
      },
      setItem: () => {
        throw new Error("forbidden");
      },
    });
    markSeen(design, [review("a", null, 5)]);
    expect(readSeenMarker(design)).toBe(new Date(NOW).toISOString());
  });
});

describe("the comments of all projects", () => {
  const comment = (id: number, hoursAgo: number, part: Partial<ProjectComment> = {}): ProjectComment => ({
    ...{ id, created_at: at(hoursAgo), body: `Words ${id}`, author_name: "Ann Lee", author_sub: null },
    ...{ author_picture: null, author_color: null, card_assignee: null, card_assignee_sub: null },
    ...{ project_slug: "site", project_name: "Site", card_id: "c1", card_title: "Login" },
    ...{ card_column_id: "backlog", ...part },
  });
  const comments = [
    comment(1, 1, { author_sub: "u1", author_name: "Somebody" }),
    comment(2, 30, { author_name: "Bob", author_sub: "u2", card_assignee: "Zed, Ann Lee" }),
    comment(3, 200, { project_slug: "shop", project_name: "", card_id: "c2" }),
    comment(4, 3, { author_name: "Bob", card_id: "c3", card_assignee: "Ann Lee", card_assignee_sub: "u2" }),
  ];
  const ann = { name: "ann lee", sub: "u1" };
  const everything: CommentFilter = { search: "", when: "all", who: "all", project: "" };
  const idsOf = (filter: Partial<CommentFilter>, viewer = ann) =>
    filterComments(comments, { ...everything, ...filter }, viewer, NOW).map(({ id }) => id);

  it.each<[Partial<CommentFilter>, number[]]>([
    [{}, [1, 2, 3, 4]],
    [{ when: "today" }, [1, 4]],
    [{ when: "week" }, [1, 2, 4]],
    // Compares account ids (`sub`) if both sides have one, otherwise names.
    [{ who: "fromMe" }, [1, 3]],
    [{ who: "mine" }, [1, 2, 3]],
    [{ project: "shop" }, [3]],
    [{ search: " SHOP " }, [3]],
    [{ search: "words 4" }, [4]],
    [{ search: "words 4", when: "week", who: "fromMe" }, []],
  ])("can be filtered by %j", (filter, ids) => {
    expect(idsOf(filter)).toEqual(ids);
  });

  it("belong to nobody while the viewer is unknown", () => {
    const nobody = { name: "", sub: null };
    expect(idsOf({ who: "mine" }, { ...nobody, sub: "" })).toEqual([]);
    expect(countByWho(comments, "fromMe", nobody)).toBe(0);
    expect(countByWhen(comments, "today", NOW)).toBe(2);
  });

  it("are grouped by project and card, the latest first", () => {
    const groups = groupComments([...comments, comment(5, 0.5, { card_id: "c1" })]);
    expect(
      groups.map(({ name, cards }) => [
        name,
        ...cards.map((card) => [card.id, ...card.comments.map(({ id }) => id)]),
      ]),
    ).toEqual([
      ["Site", ["c1", 1, 2, 5], ["c3", 4]],
      ["shop", ["c2", 3]],
    ]);
  });
});
