import { getHeapSpaceStatistics, setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, it } from "vitest";
import { createHeadlessTerminal } from "./headless-terminal.js";

// This test needs its own file: which objects V8 considers long-lived depends on what ran before in the same process.
it("keeps none of a flood in memory until the next full garbage collection", async () => {
  setFlagsFromString("--expose-gc");
  const collect: (options: { type: "minor" }) => void = runInNewContext("gc");
  const oldBytes = () =>
    getHeapSpaceStatistics().find((space) => space.space_name === "old_space")?.space_used_size ?? 0;
  const piece = Buffer.from("All work and no play.\r\n".repeat(180));
  const terminal = createHeadlessTerminal(() => undefined, 80, 24);
  const flow = async (pieces: number) => {
    for (let at = 0; at < pieces; at++) {
      terminal.feed(piece.toString("latin1"));
      if (at % 100 === 0) await new Promise((resolve) => setImmediate(resolve));
    }
  };
  // V8 decides during the first collections which objects will live long, but only once the space for young objects has
  // its full size.
  const survivors = Array.from({ length: 1_000_000 }, (_, at) => ({ at }));
  for (let round = 0; round < 20; round++) {
    await flow(survivors.length / 4_000);
    collect({ type: "minor" });
  }
  const before = oldBytes();
  await flow(10_000);
  expect(oldBytes() - before).toBeLessThan((10_000 * piece.length) / 4);
  terminal.dispose();
});
