import { writeFile } from "node:fs/promises";
import { expect, it } from "vitest";
import { getProjectSessionsPath } from "../paths.js";
import { drawCardId, drawerFor, wishDrawer } from "./draw-card-id.js";
import { makeProject } from "./project.fixture.js";

it("draws a card id that no board and no session file of this machine holds", async () => {
  await makeProject({ board: { cards: [{ id: "aaaaa", title: "Ends in ccccc" }] } });
  await writeFile(getProjectSessionsPath(await makeProject()), '{"bbbbb":{"taskId":"bbbbb"}}');
  const draws = ["aaaaa", "bbbbb", "ccccc"];
  expect(await drawCardId(() => draws.shift() ?? "")).toBe("ccccc");
});

it("draws wishes that share no id with one another, with a card or with a wish that still waits", () => {
  const idsOf = (wish: string) => {
    const draw = drawerFor(wish);
    return [...new Set(Array.from({ length: 10 }, () => draw(new Set())))];
  };
  const waiting = "waits";
  const cards = Array.from({ length: 20_000 }, (_, index) => ({ id: index.toString(16).padStart(5, "0") }));
  const draw = wishDrawer(cards, [waiting]);
  const ids = [waiting, ...Array.from({ length: 2_000 }, draw)].flatMap(idsOf);
  expect(new Set([...ids, ...cards.map(({ id }) => id)]).size).toBe(ids.length + cards.length);
});
