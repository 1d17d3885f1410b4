/*
 * Runs the column lookup against a local team cloud that records its requests, so the number of
 * reads can be checked as well as the answers. The mocked clock moves past one time limit after
 * another while the same lookup object keeps its state.
 */
import { expect, it, vi } from "vitest";
import { openTeamCloud } from "../../../test/bench/index.js";
import { CloudBoardClient } from "../../store/board/cloud-board-client.js";
import { CardColumns } from "./card-columns.js";

it("reads a team's board with one request, and other cards at most once a minute", async () => {
  const cloud = await openTeamCloud();
  const { cards } = cloud.addProject("shop");
  const ids = Array.from({ length: 250 }, (_, index) => `c${index}`);
  cards.push(...ids.map((id) => ({ id, column_id: "backlog", title: id })));
  const board = new CloudBoardClient("shop", cloud.url, cloud.token, {
    silenceLimitMs: 10_000,
    retryBaseMs: 1,
  });
  const columns = new CardColumns();
  // Empties the record, so each call returns just the requests since the previous one. The board's
  // list becomes "" and a single card becomes "/c0".
  const asked = () => cloud.requests.splice(0).map(({ path }) => path.replace(/.*\/cards/, ""));
  const now = vi.spyOn(Date, "now");
  // Freezes the clock at its current value plus `ms`, so the steps add up: 5 s, 10 s, then 70 s.
  const later = (ms: number) => now.mockReturnValue(Date.now() + ms);
  cloud.requests.length = 0;

  const [first, second] = await Promise.all([
    columns.of(board, ids.slice(0, 200)),
    columns.of(board, ids.slice(200)),
  ]);
  expect([first.size, second.size, second.get("c249")]).toEqual([200, 50, "backlog"]);
  expect(asked()).toEqual([""]);

  const [one] = cards;
  if (one) one.column_id = "done";
  later(5_000);
  // After 5 s the shared read (2 s) has expired. The new list lacks c0, which is now in Done, and
  // "gone", which never existed, so both are asked for singly.
  const left = await columns.of(board, ["c0", "c1", "gone"]);
  expect([left.get("c0"), left.get("gone")]).toEqual(["done", "trash"]);
  expect(asked().sort()).toEqual(["", "/c0", "/gone"]);

  later(5_000);
  const restore = cloud.replace("GET /api/projects/shop/**", { status: 500 });
  // The list fails, so c1 keeps its earlier column. The answers for c0 and "gone" are 5 s old,
  // below the limit of 60 s, and aren't requested again.
  expect([...(await columns.of(board, ["c0", "c1", "gone"]))]).toEqual([
    ["c0", "done"],
    ["c1", "backlog"],
    ["gone", "trash"],
  ]);
  expect(asked()).toEqual([""]);
  restore();

  later(60_000);
  await columns.of(board, ["c0", "c1", "gone"]);
  expect(asked().sort()).toEqual(["", "/c0", "/gone"]);
  now.mockRestore();
});
