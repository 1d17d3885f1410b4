import { expect, it } from "vitest";
import { readComments } from "./read-comments.js";

it("leaves the mark of the team to those of whom the team cloud says so", () => {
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
