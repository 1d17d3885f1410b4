/*
 * Times how long a session takes to start for each of four cards in a repository with 20,000 added
 * files, and prints the spawned processes beside it. A plain `git worktree add` and a tmux start
 * follow each one for comparison. Nothing is asserted; the result is the printed output.
 */
import child from "node:child_process";
import { syncBuiltinESMExports } from "node:module";
import { writeFile, mkdir } from "node:fs/promises";
import { it } from "vitest";
import { monitorEventLoopDelay } from "node:perf_hooks";

it("speed", async () => {
  const calls: string[] = [];
  let t0 = 0;
  const real = child.spawn;
  // @ts-ignore
  child.spawn = (cmd, args, opts) => {
    const began = Date.now() - t0;
    const c = real(cmd, args, opts);
    // `push` returns the new length, so this reserves a slot in the order of starting, and the
    // exit handler fills it. A process that is still running shows as an empty line.
    const i = calls.push("") - 1;
    c.on("exit", () => { calls[i] = `${began}-${Date.now() - t0} ${cmd} ${(args ?? []).slice(0, 9).join(" ").slice(0, 150)}`; });
    return c;
  };
  // Copies the replaced `spawn` to the module's named exports. The modules under test are imported
  // afterwards.
  syncBuiltinESMExports();
  const { openSite } = await import("./session-server.js");
  const { createServerContext } = await import("../../server/boot/create-server-context.js");
  const { startSession } = await import("../../server/agents/session/start-session.js");
  const { loadConfig } = await import("../../server/store/config.js");
  const site = await openSite();
  for (let d = 0; d < 100; d++) {
    await mkdir(`${site.repo}/d${d}`);
    await Promise.all(Array.from({ length: 200 }, (_, i) => writeFile(`${site.repo}/d${d}/f${i}.txt`, `file ${d} ${i}\n`)));
  }
  const { git } = await import("../bench/index.js");
  await git(site.repo, "add", "-A"); await git(site.repo, "commit", "-qm", "many"); await git(site.repo, "push", "-q", "origin", "main");
  const ids = []; for (let i = 0; i < 4; i++) ids.push(await site.addCard());
  const ctx = createServerContext(await loadConfig());
  for (const id of ids) {
    calls.length = 0; t0 = Date.now();
    // The histogram counts in nanoseconds, hence the division by 1e6 for milliseconds.
    const h = monitorEventLoopDelay({ resolution: 5 }); h.enable();
    await startSession(ctx, { slug: "site", cardId: id });
    const all = Date.now() - t0; h.disable();
    console.log("START", all, "loop max", (h.max / 1e6).toFixed(0), "\n" + [...calls].join("\n"));
    await ctx.terminalManager.killSession(id);
    t0 = Date.now();
    await git(site.repo, "worktree", "add", "-b", `x-${id}`, `${site.place.worktreeDir}/x-${id}`);
    const a = Date.now() - t0;
    child.spawnSync("tmux", ["-L", "zz", "new-session", "-d", "sleep 1"]);
    // The second number includes the first, as both count from the same `t0`.
    console.log("BARE", a, Date.now() - t0);
  }
  await ctx.terminalManager.killAll();
}, 120_000);
