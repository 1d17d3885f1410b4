/*
 * Checks that new ids avoid used ones, first against files on disk, then against many cards in
 * memory.
 */
import { writeFile } from "node:fs/promises";
import { expect, it } from "vitest";
import { getProjectSessionsPath } from "../paths.js";
import { cardIdDrawer, dedupeKeyDrawer, drawCardId } from "./draw-card-id.js";
import { makeProject } from "./project.fixture.js";

it("draws a card id that isn't in any board or session file of this machine", async () => {
  // The search includes the quotes, so `ccccc"` at the end of this title doesn't count as the id
  // "ccccc".
  await makeProject({ board: { cards: [{ id: "aaaaa", title: "Ends in ccccc" }] } });
  await writeFile(getProjectSessionsPath(await makeProject()), '{"bbbbb":{"taskId":"bbbbb"}}');
  const draws = ["aaaaa", "bbbbb", "ccccc"];
  expect(await drawCardId(() => draws.shift() ?? "")).toBe("ccccc");
});

it("draws dedupe keys whose card ids belong to no other key and no card", () => {
  const idsOf = (dedupeKey: string) => {
    const draw = cardIdDrawer(dedupeKey);
    // Ten draws use up the key's own ids; an eleventh would be random. The set drops repeats
    // within one key, which are allowed.
    return [...new Set(Array.from({ length: 10 }, () => draw(new Set())))];
  };
  // The drawer doesn't check this key against the cards, so its ids must already differ from 00000
  // to 04e1f.
  const waiting = "waits";
  const cards = Array.from({ length: 20_000 }, (_, index) => ({ id: index.toString(16).padStart(5, "0") }));
  const draw = dedupeKeyDrawer(cards, [waiting]);
  const ids = [waiting, ...Array.from({ length: 2_000 }, draw)].flatMap(idsOf);
  expect(new Set([...ids, ...cards.map(({ id }) => id)]).size).toBe(ids.length + cards.length);
});
