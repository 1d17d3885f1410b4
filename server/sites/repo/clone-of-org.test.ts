/*
 * Takes one machine through a series of organization sign-ins and checks which repository receives
 * each commit. Every step builds on the folder left by the one before, so the order matters:
 * `signInTo` only changes the connection, and the next `withDesignRepo` call has to swap the
 * clones. An edit left uncommitted in the first clone shows whether that clone comes back intact.
 */
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { git } from "../../../test/bench/index.js";
import { loadOrgConnections } from "../../store/cloud/org-connections.js";
import { openColleague, openSharedRepo } from "./design-repo.fixture.js";
import { withDesignRepo } from "./design-repo.js";
import { dnaGitStatus } from "./dna-git-status.js";

it("keeps each organization's designs in its own repository, with their uncommitted edits", async () => {
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  const shared = await openSharedRepo({ "clients/a/one/output/index.html": "one\n" });
  const other = await shared.github.addRepo("zeta/designs");
  const colleague = await openColleague(other, `${shared.sandbox.tmpDir}/zeta`);
  await colleague.push({ "clients/z/two/output/index.html": "two\n" });
  // `switchClone` leaves the folder alone until the connections are known, so they are loaded
  // before the next operation.
  const signInTo = (repo: string) =>
    loadOrgConnections(async () => ({
      upstream: "live",
      connections: { dna: { configured: true, config: { repo }, secrets: {} } },
    }));
  const add = (path: string) =>
    withDesignRepo(async (repo) => {
      await shared.write(path, "new\n");
      await repo.commit([path], path);
    });

  await signInTo("acme/designs");
  await add("first");
  // Never committed, so only moving the whole clone aside can preserve it; cloning again would
  // lose it.
  await shared.write("clients/a/one/output/index.html", "open edit\n");
  await signInTo("zeta/designs");
  expect(await dnaGitStatus()).toMatchObject({ repo: "zeta/designs", cloned: false });
  await add("second");
  expect(await dnaGitStatus()).toMatchObject({ cloned: true });
  expect(await git(other, "log", "--format=%s", "main")).toBe("second\nFrom a colleague");
  expect(await shared.subjects()).toEqual(["first", "From a colleague"]);

  await signInTo("acme/designs");
  await add("third");
  expect(await shared.read("clients/a/one/output/index.html")).toBe("open edit\n");
  expect((await shared.subjects())[0]).toBe("third");

  // The clone of another repository fails, so there is none when the user switches back.
  await rm(join(await shared.github.addRepo("eta/designs"), "HEAD"));
  await signInTo("eta/designs");
  await expect(add("never")).rejects.toThrow();
  await signInTo("acme/designs");
  // Commits nothing: opening the repository must be enough to bring back the clone that was set
  // aside.
  await withDesignRepo(async () => undefined);
  expect(await shared.read("clients/a/one/output/index.html")).toBe("open edit\n");

  // Without access to the new repository, nothing may be pushed to the old one.
  await signInTo("gone/designs");
  // `switchClone` throws this before it renames anything, so the old clone stays in place.
  await expect(add("fourth")).rejects.toMatchObject({ code: "no-access" });
  expect((await shared.subjects())[0]).toBe("third");
});
