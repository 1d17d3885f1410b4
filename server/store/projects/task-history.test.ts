import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { getProjectDir } from "../paths.js";
import { getHistory, logHistory } from "./task-history.js";

const event = (cardTitle: string) => ({
  projectSlug: "shop",
  cardTitle,
  cardPrompt: "p",
  action: "completed",
});

it("keeps the newest 200 entries, and stores nothing for a removed project", async () => {
  expect(await getHistory("shop")).toEqual([]);
  await expect(logHistory("shop", event("late"))).rejects.toThrow('No project "shop" on this machine.');
  mkdirSync(getProjectDir("shop"), { recursive: true });
  const file = join(getProjectDir("shop"), "history.json");
  writeFileSync(file, JSON.stringify(Array.from({ length: 200 }, (_, index) => ({ id: String(index) }))));
  await Promise.all([logHistory("shop", event("a")), logHistory("shop", event("b"))]);
  const history = await getHistory("shop");
  expect(history).toHaveLength(200);
  expect(history[0]).toMatchObject({ id: expect.stringMatching(/^[a-z0-9]{7}$/), ...event("b") });
  expect(history.at(-1)?.id).toBe("197");

  writeFileSync(file, "[{");
  await expect(logHistory("shop", event("c"))).rejects.toThrow("refusing to overwrite it.");
  expect(readFileSync(file, "utf8")).toBe("[{");
});
