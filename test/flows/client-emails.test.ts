/*
 * Sends queued client emails from two browser windows of one server and checks the result in a
 * simulated cloud. The first email is held back during delivery, so that both windows have asked
 * to send it before it goes out. The second fails for one recipient, which must leave it in the
 * queue until it is dismissed.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { newClientEmail, openPage, openTeamCloud, runProgram, startServer } from "../bench/index.js";
import { openSite } from "./session-server.js";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

it("sends a client's email only once, even if two windows send it", async () => {
  const { sandbox } = await openSite();
  const cloud = await openTeamCloud();
  const settings = { enabled: true, workersUrl: cloud.url, apiToken: cloud.token };
  await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
  const connection = { configured: true, config: {}, secrets: {} };
  cloud.orgConnections = { upstream: "live", connections: { email: connection } };
  // Replaced by the resolver of the promise below. Calling it releases the held delivery.
  let deliver = () => {};
  const held = new Promise<void>((resolve) => {
    deliver = resolve;
  });
  const email = newClientEmail("e1", { subject: "Version 2 is up", held });
  cloud.clientEmails.push(email, newClientEmail("e2", { subject: "Version 3 is up", unreachable: 1 }));
  const { url } = await startServer(sandbox);
  const first = await openPage(url);
  // Opened beside the first page, so both windows look at the same queue.
  const second = await openPage(url, { beside: first });
  for (const page of [first, second]) {
    await button(page, "Client Emails").click();
    await page.getByText("Version 2 is up").click();
  }
  // Only the first window edits the subject, so the two requests differ.
  await first.getByLabel("Subject").fill("Version 2, with your changes");
  for (const page of [first, second]) {
    await button(page, "Send to 3").click();
    await page.getByText("Sending…").waitFor();
  }
  // The button changes before the request has reached the server. A request after the delivery would be refused.
  await second.waitForTimeout(1_000);
  deliver();
  // The notices disappear after some seconds, so look for both at once.
  const pages = [first, second];
  await Promise.all(pages.map((page) => page.getByText("Sent to 3 people.").waitFor()));
  for (const page of pages) await page.getByText("Version 2 is up").waitFor({ state: "detached" });
  // One delivery with the edited subject: the second window neither sent again nor replaced the
  // text with its unedited copy.
  expect(email).toMatchObject({ sends: 1, subject: "Version 2, with your changes" });

  await first.getByText("Version 3 is up").click();
  await button(first, "Send to 3").click();
  // One of the three recipients is unreachable, which leaves two.
  await first.getByText("Sent to 2, failed for 1. Still queued.").waitFor();
  await first.getByText("Last attempt: Mailbox full").click();
  await first
    .getByRole("region", { name: "Version 3 is up" })
    .getByRole("button", { name: "Dismiss" })
    .click();
  await first.getByText("Nothing waiting.").waitFor();
});
