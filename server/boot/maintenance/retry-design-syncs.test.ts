import { expect, it } from "vitest";
import type { Card } from "../../../common/records/board.js";
import { newCard } from "../../store/board/new-card.js";
import { retryDesignSyncs } from "./retry-design-syncs.js";

const failure = { code: "push", reason: "", at: "" };
const design = (id: string, more: Partial<Card>): Card => ({
  ...newCard(id, { title: id, prompt: "", columnId: "done", isolation: "direct", baseRef: "main" }),
  ...more,
});

it("retries designs that didn't reach the shared repository, except those of live sites", async () => {
  const cards = [
    design("fine", { previewUrl: "https://a.test" }),
    design("late", { previewUrl: "https://b.test", dnaSyncFailure: failure }),
    design("unpublished", { dnaSyncFailure: failure }),
    design("broken", { previewUrl: "https://c.test", dnaSyncFailure: failure }),
    design("live now", { previewUrl: "https://d.test", dnaSyncFailure: failure }),
    design("live", { previewUrl: "https://e.test", dnaSyncFailure: { ...failure, code: "live-site" } }),
  ];
  const asked: string[] = [];
  const changes: unknown[] = [];
  const result = await retryDesignSyncs({
    getCards: async () => cards,
    async bring(id) {
      asked.push(id);
      if (id === "broken") throw new Error("gone");
      return id === "late" ? { pushed: true } : { pushed: false, code: "live-site" };
    },
    async updateCard(id, patch) {
      changes.push([id, patch]);
      return design(id, patch);
    },
  });
  expect(result).toEqual({ retried: 4, fixed: 1 });
  expect(asked).toEqual(["late", "broken", "live now"]);
  expect(changes).toEqual([["live now", { dnaSyncFailure: { ...failure, code: "live-site" } }]]);
});
