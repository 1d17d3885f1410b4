/*
 * Calls StartAllResults with callbacks that record what they are given, and compares the recorded
 * texts with the expected ones.
 */
import { expect, it } from "vitest";
import { StartAllResults } from "./start-all-results.js";

/**
 * Two different reasons, so each card gets its own line. `slice(1)` leaves only Login.
 */
const skipped = [
  { cardId: "a1", title: "Cart", reason: "unmet dependencies" },
  { cardId: "b2", title: "Login", reason: "not assigned to you" },
];

// The fourth case has three cards with one shared reason, which become a single line with a count.
// The last one leaves `count` out, which must be treated as 0, and expects the toast before the
// question about the folder.
it.each<[Parameters<typeof StartAllResults>[0], string[][]]>([
  [{ count: 1, skipped: [] }, [["Started 1 backlog task.", "success"]]],
  [
    { count: 2, skipped },
    [
      [
        "Started 2 backlog tasks, skipped 2.\n\nCart: unmet dependencies\nLogin: not assigned to you",
        "success",
      ],
    ],
  ],
  [
    { count: 0, skipped: skipped.slice(1) },
    [["Started nothing: 1 backlog card skipped.\n\nLogin: not assigned to you", "warn"]],
  ],
  [
    {
      count: 5,
      skipped: ["a", "b", "c"].map((id) => ({ cardId: id, title: id, reason: "concurrency limit reached" })),
    },
    [
      [
        "Started 5 backlog tasks, skipped 3.\n\n3 not started: no more agents may work at once. Press ▶ again when some have finished.",
        "success",
      ],
    ],
  ],
  [
    { skipped: [{ cardId: "a1", title: "Cart", reason: "allow it" }], notAllowedFolder: "/site" },
    [
      ["Started nothing: 1 backlog card skipped.\n\nCart: allow it", "warn"],
      ["/site", "Cart: allow it"],
    ],
  ],
])("reports %j", (answer, expected) => {
  // Both callbacks fill one list, so their order is checked too. The toast's options are not
  // recorded.
  const reported: string[][] = [];
  StartAllResults(answer, {
    toast: (message, tone) => reported.push([message, tone]),
    askToAllow: (folder, said) => reported.push([folder, said]),
  });
  expect(reported).toEqual(expected);
});
