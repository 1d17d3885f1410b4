import { expect, it } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { newCard } from "../../store/board/new-card.js";
import { retryDesignSyncs } from "./retry-design-syncs.js";

const failure = { code: "push", reason: "", at: "" };
const design = (id: string, more: Partial<Card>): Card => ({
  ...newCard(id, { title: id, prompt: "", columnId: "done", isolation: "direct", baseRef: "main" }),
  ...more,
});

it("tries designs again that did not reach the shared repository", async () => {
  const cards = [
    design("fine", { previewUrl: "https://a.test" }),
    design("late", {
      previewUrl: "https://b.test",
      previewClientSlug: "kim",
      dnaSyncTitle: "Late",
      previewVersion: 2,
      dnaOutputSlug: "kim-late",
      dnaSyncFailure: failure,
    }),
    design("unpublished", { dnaSyncFailure: failure }),
    design("broken", { previewUrl: "https://c.test", dnaSyncFailure: failure }),
  ];
  const asked: unknown[] = [];
  const changes: unknown[] = [];
  const result = await retryDesignSyncs({
    getCards: async () => cards,
    async recover(input) {
      asked.push(input);
      if (input.cardId === "broken") throw new Error("gone");
      return { pushed: true, repoPath: "clients/kim/late" };
    },
    async updateCard(id, patch) {
      changes.push([id, patch]);
      return design(id, patch);
    },
  });
  expect(result).toEqual({ retried: 3, fixed: 1 });
  expect(asked[0]).toEqual({
    cardId: "late",
    clientSlug: "kim",
    title: "Late",
    version: 2,
    previewUrl: "https://b.test",
    outputSlug: "kim-late",
  });
  expect(changes).toEqual([["late", { dnaRepoPath: "clients/kim/late", dnaSyncFailure: null }]]);
});
