/*
 * Runs sessionStatus against a real server context and a repository in a sandbox, both made anew
 * before each test. The tests put session records straight into the project's store and start no
 * agent, so the reported status depends only on the record, the card's lock and the context's
 * recovery flag.
 */
import { writeFile } from "node:fs/promises";
import { beforeEach, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import type { SessionRecord } from "../../../common/records/session.js";
import { makeRepo, openSandbox } from "../../../test/bench/index.js";
import { withCardLock } from "../../agents/session/card-lock.js";
import type { ServerContext } from "../../api/context.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { getProjectSessionsPath } from "../../store/paths.js";
import { sessionStatus } from "./session-procedures.js";

const CARD = "abc12";

let ctx: ServerContext;
let slug: string;
beforeEach(async () => {
  const sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  const id = await ctx.registry.add(await makeRepo({ sandbox }), "Site").then((project) => project.id);
  slug = (await ctx.registry.resolveSlug(id)) ?? "";
});

const status = () => sessionStatus(ctx, { slug, cardId: CARD });

/**
 * Replaces all of the project's session records with this one, so a second call in a test
 * overwrites the first.
 */
async function record(change: Partial<SessionRecord>): Promise<void> {
  const sessions = await ctx.getSessionManager(slug);
  const made = await sessions.create(CARD, "/nowhere");
  await sessions.writeSessions({ [CARD]: { ...made, ...change } });
}

it("fails if it can't be read whether there is an agent", async () => {
  await record({ state: "review" });
  // Must follow the record, which is written to the same store. The lookup of the session then
  // rejects, whereas a failure to list files would only fill `filesFailure`.
  await writeFile(getProjectSessionsPath(slug), "{");
  await expect(status()).rejects.toThrow("could not be read");
});

it("reports a session as starting until it is clear whether an agent runs", async () => {
  expect(await status()).toMatchObject({ status: "none", alive: false });
  // While the card is locked, its folder is created first, and then its record.
  await withCardLock(CARD, async () => {
    expect(await status()).toMatchObject({ status: "starting", alive: false });
    await record({ state: "idle" });
    // For an idle record without a live agent, the lock alone decides between "starting" and
    // "idle".
    expect(await status()).toMatchObject({ status: "starting" });
  });
  expect(await status()).toMatchObject({ status: "idle" });

  // A server that has just started doesn't know yet which agents survived the last one.
  await record({ state: "review", tmuxSocket: "plenara-abc12" });
  expect(await status()).toMatchObject({ status: "starting" });
  // For other states the lock doesn't count. This flag alone turns "starting" into the recorded
  // "review".
  ctx.hasRecovered = true;
  expect(await status()).toMatchObject({ status: "review", alive: false, needsInput: false });
});
