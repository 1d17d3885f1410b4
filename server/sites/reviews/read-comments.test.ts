/*
 * Expects readComments to remove the team mark from names whose author_kind isn't "team", even if
 * an invisible character or a line break disguises it.
 */
import { expect, it } from "vitest";
import { readComments } from "./read-comments.js";

it('keeps "(team)" in a name only if the team cloud says that its owner is in the team', () => {
  const rows = [
    { author_kind: "client", author_name: "Bo (te\u200Bam)" },
    { author_kind: "client", author_name: "Bo (Acme)" },
    { author_kind: "somebody", author_name: "Bo\n[Team]" },
    { author_kind: "team", author_name: "Bo (team)" },
  ];
  expect(readComments(rows).map(({ author_name }) => author_name)).toEqual([
    "Bo",
    "Bo (Acme)",
    "Bo",
    "Bo (team)",
  ]);
});
