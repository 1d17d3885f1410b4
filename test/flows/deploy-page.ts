import { join } from "node:path";
import type { Page } from "playwright-core";
import { git, makeRepo, openPage, type PageOptions } from "../bench/index.js";
import { openDesignTeam } from "./design-machine.fixture.js";

const SITE = {
  ...{ id: "7", name: "Acme", clientSlug: "acme", status: "deployed" },
  ...{ repoPath: "clients/acme/site", liveUrl: "https://www.acme.example/start" },
};

/** Opens a team with a website whose design is in the shared repository, so that it can go live. */
export async function openDeployTeam(pages: Record<string, string> = { "index.html": "<h1>Acme</h1>" }) {
  const { cloud, github, openMachine } = await openDesignTeam();
  const files = Object.entries(pages).map(([path, text]) => [join(SITE.repoPath, "output", path), text]);
  await git(await makeRepo({ files: Object.fromEntries(files) }), "push", "--quiet", github.repo, "main");
  cloud.sites.deployed.push({ ...SITE });
  cloud.documents.set("/api/whoami", { name: "Pat", canDeploySites: true });
  cloud.deploys.looksToPass = 1;
  return {
    ...{ cloud, deploys: cloud.deploys },
    /** Opens the Sites screen on Pat's machine. */
    async openSites(options?: PageOptions): Promise<Page> {
      const { server } = await (await openMachine()).serve();
      return openSitesAt(server.url, options);
    },
  };
}

export async function openSitesAt(url: string, options?: PageOptions): Promise<Page> {
  const page = await openPage(url, options);
  // The page starts with the screen that was used last.
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "sites"));
  await page.reload();
  await page.getByText("Status decides whether").waitFor();
  await page.clock.install();
  return page;
}

/** Advances the page's clock until it polls an open run again. */
export const advanceToNextPoll = (page: Page) => page.clock.fastForward(5_000);
