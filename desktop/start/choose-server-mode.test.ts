/*
 * Checks what `chooseServerMode` decides for given probe results, without network access or real
 * waiting. Each case overrides a few probes, and the rest describe a port that is held by a silent
 * program with no owner record. The tables cover the choices and the refusals, and the last test
 * follows a server that is shutting down.
 */
import { describe, expect, it } from "vitest";
import { chooseServerMode, type ServerProbes } from "./choose-server-mode.js";

const PORT = 7890;
/**
 * The port differs from `PORT`, so a result shows whether it came from the owner's record or from
 * the requested port.
 */
const OWNER = { pid: 42, port: 8000 };

function probes(found: Partial<ServerProbes>): ServerProbes {
  return {
    findOwner: async () => null,
    probeOwner: async () => null,
    isFree: async () => false,
    probePort: async () => "unresponsive",
    findFree: async (taken) => taken + 1,
    // Resolves at once, so the case of a server that never goes runs through the whole retry limit
    // without delay.
    wait: async () => undefined,
    ...found,
  };
}

const owned = { findOwner: async () => OWNER };

describe("chooseServerMode", () => {
  it.each<[string, Partial<ServerProbes>, object]>([
    [
      "joins an owner that answers",
      { ...owned, probeOwner: async () => ({ version: null }) },
      { mode: "join", port: 8000 },
    ],
    ["boots on a free port", { isFree: async () => true }, { mode: "boot", port: PORT }],
    ["joins a server without a record", { probePort: async () => "voxbury" }, { mode: "join", port: PORT }],
    [
      "leaves the port to another program",
      { probePort: async () => "foreign" },
      { mode: "boot", port: PORT + 1 },
    ],
  ])("%s", async (_, found, choice) => {
    expect(await chooseServerMode(PORT, probes(found))).toEqual(choice);
  });

  // A silent owner is reported with its own pid and port. After the retry limit the error names
  // the requested port, 7890, and not the owner's 8000.
  it.each<[string, Partial<ServerProbes>, object]>([
    ["a silent owner", owned, { code: "SERVER_OWNED", ...OWNER }],
    ["a silent program", {}, { code: "SERVER_OWNED", pid: null, port: PORT }],
    [
      "an older build",
      { probePort: async () => "legacy-voxbury" },
      { code: "SERVER_OWNED", pid: null, port: PORT },
    ],
    [
      "a server that never goes",
      { ...owned, probeOwner: async () => "closing" },
      { code: "SERVER_OWNED", port: PORT },
    ],
  ])("refuses to start because of %s", async (_, found, error) => {
    await expect(chooseServerMode(PORT, probes(found))).rejects.toMatchObject(error);
  });

  it.each(["closing", null] as const)(
    "waits until the previous server has ended (%s)",
    async (lastAnswer) => {
      // Counts the calls of `findOwner`. With "closing", rounds one to three see the owner and
      // round four finds the port free. With null, round three gets no answer and asks for the
      // owner again; that fourth call returns null, so the round counts as "closing" and the next
      // one boots.
      let checks = 0;
      const found = probes({
        findOwner: async () => (++checks < 4 ? OWNER : null),
        // The server may end right before it is asked. Then there is no answer.
        probeOwner: async () => (checks < 3 ? "closing" : lastAnswer),
        isFree: async () => checks >= 4,
      });
      expect(await chooseServerMode(PORT, found)).toEqual({ mode: "boot", port: PORT });
    },
  );
});
