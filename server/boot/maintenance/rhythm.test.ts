import { expect, it } from "vitest";
import { Rhythm } from "./rhythm.js";

const settled = () => new Promise((resolve) => setTimeout(resolve));

it("runs each step at its own interval, and a delayed one as soon as possible", async () => {
  const rhythm = new Rhythm();
  const ran: string[] = [];
  let release = () => {};
  const slow = new Promise<void>((resolve) => {
    release = resolve;
  });
  const work = (what: string) => async () => {
    ran.push(what);
    if (what === "2: part of a") await slow;
    if (what.endsWith("whole of b")) throw new Error("out of reach");
  };
  const tick = async (count: number) => {
    rhythm.tick();
    for (const subject of ["a", "b"]) {
      void rhythm.run(
        { name: "whole", track: "t", every: 2 },
        subject,
        work(`${count}: whole of ${subject}`),
      );
      void rhythm.run({ name: "part", track: "t" }, subject, work(`${count}: part of ${subject}`));
    }
    void rhythm.run({ name: "late", first: 4, every: 9 }, "", work(`${count}: late`));
    await settled();
  };
  for (let count = 1; count <= 3; count += 1) await tick(count);
  release();
  await settled();
  for (let count = 4; count <= 5; count += 1) await tick(count);
  expect(ran).toEqual([
    ...["1: whole of a", "1: whole of b"],
    ...["2: part of a", "2: part of b"],
    "3: whole of b",
    ...["4: whole of a", "4: part of b", "4: late"],
    ...["5: part of a", "5: whole of b"],
  ]);
});
