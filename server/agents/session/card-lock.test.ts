import { expect, it } from "vitest";
import { wait } from "../../lib/wait.js";
import { withCardLock, withCardLocks } from "./card-lock.js";

it("runs tasks of one card one after another, even after a failure, and those of two cards in parallel", async () => {
  const seen: string[] = [];
  const work = (cardId: string, name: string) =>
    withCardLock(cardId, async () => {
      seen.push(`${name} begins`);
      await wait(10);
      seen.push(`${name} ends`);
      if (name === "first") throw new Error("refused");
    });
  const first = work("1", "first");
  await Promise.all([expect(first).rejects.toThrow("refused"), work("1", "second"), work("2", "other")]);
  expect(seen.filter((line) => !line.startsWith("other"))).toEqual([
    "first begins",
    "first ends",
    "second begins",
    "second ends",
  ]);
  expect(seen.indexOf("other begins")).toBeLessThan(seen.indexOf("first ends"));
});

it("lets a task run another one of the same card, but not after its lock has ended", async () => {
  const seen: string[] = [];
  let leftBehind: Promise<void> | undefined;
  await withCardLock("1", async () => {
    await withCardLock("2", () => withCardLock("1", async () => void seen.push("inner")));
    leftBehind = wait(20).then(() => withCardLock("1", async () => void seen.push("left behind")));
  });
  await withCardLock("1", async () => {
    await wait(40);
    seen.push("next");
  });
  await leftBehind;
  expect(seen).toEqual(["inner", "next", "left behind"]);
});

it("lets one task continue if several would wait for each other", async () => {
  const ring = ["1", "2", "3"];
  const seen: string[] = [];
  const work = (cardId: string, index: number) =>
    withCardLock(cardId, () =>
      withCardLocks([ring[(index + 1) % 3] ?? ""], async () => void seen.push(cardId)),
    );
  await Promise.all(ring.map(work));
  expect(seen).toEqual(["3", "2", "1"]);
});
