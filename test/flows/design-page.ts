/*
 * Sets up what the design tests run against: a sandbox with a shared repository, a cloud, a host
 * and Fennick, and then a server that is configured for them. The settings go through the
 * program's own config command before the server starts. A second helper opens a browser page on
 * that server's address and waits until the coworker screen is there.
 */
import type { Page } from "playwright-core";
import {
  apiOf,
  openDesignHost,
  openFennick,
  openGitHub,
  openPage,
  openSandbox,
  openTeamCloud,
  type PageOptions,
  runProgram,
  SHIPPED_SKILLS,
  startServer,
} from "../bench/index.js";

const REPO = "acme/designs";

/**
 * Opens a machine of a team that designs for clients. It has a shared repository, a public host, Fennick and a design
 * skill.
 */
export async function openDesignTeam() {
  const sandbox = openSandbox({ env: { PLENARA_HARNESS_DIR: SHIPPED_SKILLS } });
  const github = openGitHub(sandbox);
  const origin = await github.addRepo(REPO);
  const cloud = await openTeamCloud();
  const host = await openDesignHost(cloud);
  const fennick = await openFennick();
  fennick.serveThrough(cloud);
  cloud.brand.profiles.set("joes", {
    ...{ client_slug: "joes", name: "Joe's Café", description: "Slow coffee", vision: "A calm room" },
    ...{ future: "Ten shops", competitors: ["https://fast-coffee.example"] },
    tone: "Dry wit",
  });
  const settings = {
    cloud: { enabled: true, workersUrl: cloud.url, apiToken: cloud.token },
    dnaRepo: REPO,
    showcase: { enabled: true, crossMachineSync: true },
  };
  // An object is passed as JSON text, but a string goes in as it is: dnaRepo becomes acme/designs
  // without quotes around it.
  for (const [key, value] of Object.entries(settings))
    await runProgram(sandbox, [
      "config",
      "set",
      key,
      typeof value === "string" ? value : JSON.stringify(value),
    ]);
  const { url } = await startServer(sandbox);
  const api = apiOf({ url });
  return { sandbox, github, origin, cloud, host, fennick, url, api };
}

export async function openCoworkPage(url: string, options?: PageOptions): Promise<Page> {
  // localStorage belongs to the page's origin, so the page must be open before the key can be set.
  // That is why it loads twice.
  const page = await openPage(url, options);
  // The page starts with the screen that was used last.
  await page.evaluate(() => localStorage.setItem("voxbury:appMode", "coworker"));
  await page.reload();
  await page.getByRole("complementary", { name: "Recent work" }).waitFor();
  return page;
}
