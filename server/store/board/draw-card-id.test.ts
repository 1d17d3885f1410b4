import { writeFile } from "node:fs/promises";
import { expect, it } from "vitest";
import { getProjectSessionsPath } from "../paths.js";
import { drawCardId } from "./draw-card-id.js";
import { makeProject } from "./project.fixture.js";

it("draws a card id that no board and no session file of this machine holds", async () => {
  await makeProject({ board: { cards: [{ id: "aaaaa", title: "Ends in ccccc" }] } });
  await writeFile(getProjectSessionsPath(await makeProject()), '{"bbbbb":{"taskId":"bbbbb"}}');
  const draws = ["aaaaa", "bbbbb", "ccccc"];
  expect(await drawCardId(() => draws.shift() ?? "")).toBe("ccccc");
});
