import { QueryObserver } from "@tanstack/react-query";
import { afterEach, describe, expect, it, vi } from "vitest";
import { queryClient } from "../../kit/rpc.js";
import { subscribeToasts } from "../../kit/toast-store.js";
import { answerCalls } from "../page-server.fixture.js";
import { changesOf } from "./change-store.js";
import { applyCardChanges } from "./merge-cards.js";
import { moveCard } from "./move-card.js";
import type { ListedCard } from "./types.js";

const SLUG = "shop";

function cardIn(columnId: string, id = "c1"): ListedCard {
  const time = "2026-01-01T00:00:00.000Z";
  return {
    id,
    title: id,
    prompt: "",
    columnId,
    isolation: "worktree",
    baseRef: "main",
    autoReview: true,
    tags: [],
    createdAt: time,
    updatedAt: time,
  };
}

const columnOf = (id: string, fetched: readonly ListedCard[]) =>
  applyCardChanges(fetched, changesOf(SLUG)).find((card) => card.id === id)?.columnId;

/** A server call that waits until the test answers or refuses it. */
function held() {
  const waiting: { answer: () => void; refuse: () => void }[] = [];
  const call = () =>
    new Promise<{ ok: true }>((resolve, reject) =>
      waiting.push({ answer: () => resolve({ ok: true }), refuse: () => reject(new Error("No.")) }),
    );
  const next = async () => {
    await vi.waitFor(() => expect(waiting).not.toHaveLength(0));
    return waiting.shift();
  };
  return { call, next };
}

afterEach(() => {
  queryClient.clear();
  vi.unstubAllGlobals();
});

describe("moveCard", () => {
  it("puts back only the card that was refused", async () => {
    const { call, next } = held();
    answerCalls({ "board.moveCard": call });
    const toasts: string[] = [];
    const end = subscribeToasts((all) =>
      toasts.splice(0, toasts.length, ...all.map(({ message }) => message)),
    );
    const fetched = [cardIn("backlog"), cardIn("backlog", "c2")];

    const first = moveCard(SLUG, cardIn("backlog"), "review");
    const second = moveCard(SLUG, cardIn("backlog", "c2"), "review");
    expect([columnOf("c1", fetched), columnOf("c2", fetched)]).toEqual(["review", "review"]);
    (await next())?.refuse();
    expect(await first).toBeNull();
    expect([columnOf("c1", fetched), columnOf("c2", fetched)]).toEqual(["backlog", "review"]);
    expect(toasts).toEqual(["Couldn't move the card — put it back."]);
    (await next())?.answer();
    expect(await second).toEqual({ ok: true });
    end();
  });

  it("sends the moves of one card one after the other", async () => {
    const { call, next } = held();
    const sent: string[] = [];
    answerCalls({
      "board.moveCard": ({ toColumnId }: { toColumnId: string }) => {
        sent.push(toColumnId);
        return call();
      },
    });
    const first = moveCard(SLUG, cardIn("backlog"), "review");
    const second = moveCard(SLUG, cardIn("review"), "backlog");
    const answer = await next();
    expect(sent).toEqual(["review"]);
    answer?.answer();
    (await next())?.answer();
    expect([await first, await second]).toEqual([{ ok: true }, { ok: true }]);
    expect(sent).toEqual(["review", "backlog"]);
  });

  it("keeps the card in its new column until a list was loaded after the answer", async () => {
    let stored = "backlog";
    const lists = held();
    answerCalls({
      "board.moveCard": () => {
        stored = "review";
        return { ok: true };
      },
    });
    const queryKey = [["board", "getCards"], { input: { slug: SLUG }, type: "query" }];
    // Reads the cards at once and answers later, like a poll that was already running.
    const queryFn = async () => {
      const cards = [cardIn(stored)];
      await lists.call();
      return cards;
    };
    const observer = new QueryObserver<ListedCard[]>(queryClient, { queryKey, queryFn });
    const stop = observer.subscribe(() => {});
    const seen = () => columnOf("c1", queryClient.getQueryData<ListedCard[]>(queryKey) ?? []);
    (await lists.next())?.answer();
    await vi.waitFor(() => expect(seen()).toBe("backlog"));

    void observer.refetch();
    const olderPoll = await lists.next();
    expect(await moveCard(SLUG, cardIn("backlog"), "review")).toEqual({ ok: true });
    const newerRead = await lists.next();
    olderPoll?.answer();
    expect(seen()).toBe("review");
    newerRead?.answer();
    await vi.waitFor(() => expect(changesOf(SLUG)).toEqual([]));
    expect(seen()).toBe("review");
    stop();
  });
});
