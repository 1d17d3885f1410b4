import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { git, makeRepo } from "../../../test/bench/index.js";
import { siteRepoReadiness } from "./site-readiness.js";

it("allows a publish once the whole source has been pushed, including new pages", async () => {
  const site = await makeRepo({ origin: true, run: ["config status.showUntrackedFiles no"] });
  expect(await siteRepoReadiness(site)).toBeNull();
  await writeFile(join(site, "offer.html"), "Offer");
  expect(await siteRepoReadiness(site)).toMatch(/^This site has 1 uncommitted change\./);
  await git(site, "add", ".");
  await git(site, "commit", "--quiet", "--message=Offer");
  expect(await siteRepoReadiness(site)).toMatch(/^This site has 1 commit /);
  await git(site, "push", "--quiet");
  expect(await siteRepoReadiness(site)).toBeNull();
});
