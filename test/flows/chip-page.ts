/*
 * Sets up what the tests of the admin page for chips share: a team cloud, members who each have
 * their own sandbox, server and browser page, and published chips to work on. `openChipTeam`
 * returns the cloud and an `open` function, which leaves each new member on the list of chips. The
 * cloud, with its registry, is the state that the members have in common.
 */
import type { Page } from "playwright-core";
import {
  makeRepo,
  openPage,
  openSandbox,
  openTeamCloud,
  type PageOptions,
  type RunningServer,
  runProgram,
  type Sandbox,
  startServer,
  type TeamCloud,
} from "../bench/index.js";

/** A team member with their own machine and token. */
export interface Member {
  sandbox: Sandbox;
  server: RunningServer;
  page: Page;
}

export interface MemberRights {
  isAdmin?: boolean;
  canPlatformChips?: boolean;
}

/** Opens a team cloud that knows each member's rights. */
export async function openChipTeam() {
  const cloud = await openTeamCloud();
  const members = new Map<string, MemberRights>();
  // The token doubles as the member's name. The rights are spread last, so they override the two
  // `false` defaults, and they are looked up at each request: a test that changes its rights
  // object later changes the next answer.
  cloud.handle("GET /api/whoami", ({ token = "" }) => ({
    json: { name: token, role: "member", isAdmin: false, canPlatformChips: false, ...members.get(token) },
  }));
  const open = async (name: string, rights: MemberRights, options: PageOptions = {}): Promise<Member> => {
    cloud.tokens.add(name);
    members.set(name, rights);
    const sandbox = openSandbox();
    const settings = { enabled: true, workersUrl: cloud.url, apiToken: name };
    // The settings must be stored before the server starts below, so that it starts with this
    // member's token.
    await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
    // Without a project, the page would open the first steps.
    await runProgram(sandbox, ["add", await makeRepo({ sandbox, at: `${sandbox.home}/shop` })]);
    const server = await startServer(sandbox);
    const page = await openPage(server.url, options);
    await openAdmin(page);
    return { sandbox, server, page };
  };
  return { cloud, open };
}

export async function openAdmin(page: Page): Promise<void> {
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByText("Admin", { exact: true }).last().click();
  await page.getByRole("button", { name: "Chips", exact: true }).click();
}

/** Adds a published chip of the organization. */
export function addChip({ registry }: TeamCloud, id: string, more: Record<string, unknown> = {}): void {
  const label = `${id[0]?.toUpperCase()}${id.slice(1)}`;
  // `more` is spread after these facts and can override them. The skill text below is stored under
  // version 1 in any case, so a caller that passes another `version` must add the files for it.
  const facts = { groupId: "seo", version: 1, orgId: "org-1", enabled: true, hasSkill: true };
  registry.chips.push({ id, label, family: "marketing", ...facts, ...more });
  registry.versions.set(`${id}@1`, [{ path: "SKILL.md", content: `# ${label}\n\nFirst.\nSecond.\n` }]);
}

export const chipRow = (page: Page, label: string) =>
  page.getByRole("list", { name: "Chips" }).getByRole("listitem").filter({ hasText: label });
