/*
 * Follows one card's memory file from the team's cloud into the card's worktree and back. The
 * first server is crashed after the cloud has stored an upload but before it has answered, and a
 * second server then has to finish the same approval. The order of the steps creates the hard
 * case: the cloud holds a version whose etag the server was never told.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { appendFile, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createServerContext } from "../../server/boot/create-server-context.js";
import { loadConfig } from "../../server/store/config.js";
import { openTeamCloud } from "../bench/index.js";
import { isThere } from "./card-work.fixture.js";
import { openSite, startsOf } from "./session-server.js";

it("gives a card's agent the team's memory, and syncs what it learnt even if the server crashes", async () => {
  const site = await openSite();
  const { sandbox } = site;
  const cloud = await openTeamCloud();
  cloud.addProject("site");
  cloud.brain.put("site", "CLAUDE.md", "From the team.\n");
  const path = join(sandbox.dataDir, "config.json");
  const section = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, "utf8")), cloud: section }));
  // The project is marked as synced before the server starts, so the server finds the mark when it
  // opens the card.
  await createServerContext(await loadConfig()).registry.updateMeta("site", { cloudSynced: true });

  const first = await site.serve();
  const card = { title: "Login", prompt: "reply: Fixed.", columnId: "backlog", baseRef: "main" } as const;
  const { id } = await first.api.board.createCard.mutate({ slug: "site", ...card, isolation: "worktree" });
  const memory = join(sandbox.worktreeDir, id, "CLAUDE.md");
  await first.api.session.start.mutate({ slug: "site", cardId: id });
  expect(await readFile(memory, "utf8")).toBe("From the team.\n");
  await expect.poll(() => startsOf(sandbox).length, { timeout: 30_000 }).toBe(1);

  // The server is killed during a sync, but the cloud has stored the upload.
  await appendFile(memory, "Learnt.\n");
  // The handler stores the text, signals the test and then withholds the answer, which fixes the
  // moment of the crash.
  const isSending = new Promise<void>((resolve) => {
    cloud.handle("PUT /api/brain/site/CLAUDE.md", ({ text }) => {
      cloud.brain.put("site", "CLAUDE.md", text);
      resolve();
      return { silent: true };
    });
  });
  // The crash breaks this request, so its failure is expected and swallowed.
  const completing = first.api.session.approve.mutate({ slug: "site", taskId: id }).catch(() => undefined);
  await isSending;
  await first.crash();
  await completing;
  // The local file is now one line ahead of the cloud's copy.
  await appendFile(memory, "Learnt later.\n");

  cloud.handle("PUT /api/brain/site/CLAUDE.md", ({ text }) => ({
    json: { etag: cloud.brain.put("site", "CLAUDE.md", text).etag },
  }));
  const second = await site.serve();
  expect(await second.api.session.approve.mutate({ slug: "site", taskId: id })).toMatchObject({ ok: true });
  expect(await isThere(join(sandbox.worktreeDir, id))).toBe(false);
  // "Learnt." must appear once, although it was uploaded before the crash and is still in the
  // local file.
  expect(cloud.brain.files("site").get("CLAUDE.md")?.text).toBe("From the team.\nLearnt.\nLearnt later.\n");
  expect(await isThere(join(sandbox.home, ".plenara/conflicts", id))).toBe(false);
});
