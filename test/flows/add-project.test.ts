import { existsSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { delimiter, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import {
  makeRepo,
  openPage,
  openPlace,
  openTeamCloud,
  type Place,
  runProgram,
  serveOverSsh,
  startServer,
} from "../bench/index.js";

const ADDRESS = "git@host.test:shop.git";
/** Else the agent is asked to write instructions for the new project. */
const files = { "CLAUDE.md": "Be brief." };

const wizard = (page: Page) => page.getByRole("dialog", { name: "Add a project", exact: true });
const press = (page: Page, name: string) =>
  wizard(page).getByRole("button", { name, exact: true }).click();
const folder = (page: Page, name: string) => wizard(page).getByRole("button", { name, exact: true });

async function openWizard(page: Page): Promise<void> {
  await page.getByRole("button", { name: "+ Project", exact: true }).click();
  await wizard(page).waitFor();
}

/** Picks a folder of the home folder. */
async function pick(page: Page, name: string): Promise<void> {
  await wizard(page).getByRole("radio", { name: "A folder I already have" }).check();
  await folder(page, name).click();
  await press(page, "Select");
}

const registered = async (place: Place) => {
  const { stdout } = await runProgram(place, ["list"]);
  return stdout;
};

async function startWithCloud() {
  const place = openPlace();
  const cloud = await openTeamCloud();
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  const set = await runProgram(place, ["config", "set", "cloud", JSON.stringify(settings)]);
  expect(set).toMatchObject({ code: 0 });
  const page = await openPage((await startServer(place)).url);
  return { place, cloud, page };
}

it("adds the first project, and says what stands in the way of a second one", async () => {
  const place = openPlace();
  for (const at of ["code/shop", "old/shop"]) await makeRepo({ place, at: join(place.home, at), files });
  const { url } = await startServer(place);
  const page = await openPage(url);
  await openWizard(page);
  expect(await wizard(page).getByRole("radio", { disabled: true }).count()).toBe(2);

  await wizard(page).getByRole("radio", { name: "A folder I already have" }).check();
  await folder(page, "code").dblclick();
  await folder(page, "shop").click();
  await press(page, "Select");
  await wizard(page).getByText("This folder has no git origin.").waitFor();
  await press(page, "Next");
  await wizard(page).getByText("Cloud sync is not configured.").waitFor();
  await press(page, 'Create "shop"');
  await wizard(page).getByText("Scope needs the project to sync to Voxbury.").waitFor();
  await press(page, "Next");
  await press(page, "Finish");
  await page.getByRole("heading", { name: "shop", exact: true }).waitFor();
  expect(await registered(place)).toContain(join(place.home, "code/shop"));
});
