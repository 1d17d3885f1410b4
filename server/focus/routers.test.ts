import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { focusSetupPatchSchema } from "../../common/records/focus-session.js";
import { openPlace } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import { createServerContext } from "../boot/create-server-context.js";

let app: ReturnType<typeof createAppCaller>;
beforeEach(() => {
  openPlace({ apply: true });
  app = createAppCaller(createServerContext(defaultConfig()));
});

describe("focus", () => {
  it("has no sessions", async () => {
    expect(await app.focus.list()).toEqual([]);
    const rename = (sessionId: string) => app.focus.updateSetup({ sessionId, patch: { name: "Site" } });
    await expect(rename("a-1")).rejects.toMatchObject({
      code: "BAD_REQUEST",
      message: "Focus session not found: a-1",
    });
    await expect(rename("../a")).rejects.toThrow("Invalid session id");
  });

  it.each<[string, object, boolean]>([
    ["a field taken away", { color: null, effort: null }, true],
    ["a model with a version", { subagentModel: "eu.claude:1[1m]" }, true],
    ["a model that reads as an option", { subagentModel: "a b" }, false],
    ["a field that isn't listed", { name: "Site", saved: true }, false],
  ])("takes a patch with %s: %j is %s", (_, patch, isFine) => {
    expect(focusSetupPatchSchema.safeParse(patch).success).toBe(isFine);
  });
});
