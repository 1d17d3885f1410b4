import { expect, it } from "vitest";
import { completionReport, isMerged } from "./outcome.js";
import type { Completed } from "./results.js";

const main = [{ branch: "main" }];
const drift = {
  theirs: "origin/main",
  commits: 3,
  folder: "/shop",
  isCheckedOut: true,
  before: "main-before",
};

/** Only checks a few texts, because the page's tests check the others. */
it.each<[string, Omit<Completed, "ok">, boolean, string]>([
  ["all as meant", { merged: main, push: { state: "pushed", branch: "main" } }, true, ""],
  [
    "a card without work",
    { merged: [{ branch: "main", unmoved: "empty" }] },
    false,
    "Nothing to merge: this card changed no file.",
  ],
  [
    "work that was there",
    { merged: [{ branch: "main", unmoved: "known" }] },
    true,
    "Nothing to merge: all of this card's work is on main already.",
  ],
  [
    "a protected branch, and a result that was moved away",
    {
      merged: main,
      push: { state: "denied", branch: "main" },
      leftBehind: { path: "/kept", files: ["a.pdf"] },
    },
    true,
    "The card is complete and its work is on 'main' here, but 'main' is protected, so it could not be sent up. It will need a pull request. The card's branch is still there for one. a.pdf was not included and stays in /kept.",
  ],
  [
    "work that a pull request brought, without a command for its user's own folder",
    { merged: [{ branch: "main", unmoved: "known", request: "https://host/7", drift }] },
    true,
    "Nothing to merge: https://host/7 is merged.",
  ],
  [
    "work that stays on its branch",
    { unlanded: { branch: "card", base: "main" } },
    false,
    "The work is on 'card' and did not land on 'main'.",
  ],
])("reports %s to an agent", (_, result, isOnBase, text) => {
  expect([isMerged({ ok: true, ...result }), completionReport({ ok: true, ...result })]).toEqual([
    isOnBase,
    text,
  ]);
});
