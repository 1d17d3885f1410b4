/*
 * Takes a Gmail connection through its whole life in the browser: the OAuth client is entered, the
 * account is connected, mails become cards, an agent writes a draft, the access lapses, and the
 * account is connected again and then disconnected. It is one long test because each stage needs
 * what the previous ones left behind, such as the stored credentials or the label on imported
 * mails. The test's Google account records labels, drafts and requests, so the last check can look
 * at every request of the whole flow.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { openGoogleAccount, openMcpClient, startServer, steerAgent } from "../bench/index.js";
import { openBoard } from "./board-page.js";
import { openSite } from "./session-server.js";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

/**
 * Opens the settings where the Gmail switch is. The dialog with Gmail's own options needs another
 * click.
 */
async function openGmailOptions(page: Page): Promise<void> {
  await page.keyboard.press("Control+Shift+S");
  const settings = page.getByRole("dialog", { name: "Settings", exact: true });
  await settings.getByRole("button", { name: "Connections", exact: true }).click();
  // A section with a single tab shows no tabs.
  const tab = settings.getByRole("button", { name: "Integrations", exact: true });
  const body = settings.getByRole("switch", { name: "Gmail" });
  // Waits for whichever of the two appears, as `isVisible` below doesn't wait. `first` is needed
  // because both can be there at once, and a locator with two matches would throw.
  await tab.or(body).first().waitFor();
  if (await tab.isVisible()) await tab.click();
}

it("connects an account, creates cards from its unread mails, and never sends a mail", async () => {
  const google = await openGoogleAccount();
  // Takes the OAuth client out of the environment, so the options have to ask for it.
  const { GOOGLE_OAUTH_CLIENT_ID: _, GOOGLE_OAUTH_CLIENT_SECRET: __, ...env } = google.env;
  const site = await openSite({ env });
  const { sandbox } = site;
  const picture = Buffer.from("89504e470d0a1a0a00ff10", "hex");
  const mail = (id: string, subject: string) => ({
    id: `m${id}`,
    threadId: `t${id}`,
    at: Date.parse("2026-03-04T10:00:00Z"),
    headers: { From: "Ann <ann@client.example>", Subject: subject },
    body: `Please look at ${subject}.`,
    labels: ["INBOX", "UNREAD"],
  });
  // The first mail has two different pictures with the same file name. Both have to survive, the
  // second one as `image001-2.png`.
  google.mails.push(
    {
      ...mail("1", "The newsletter"),
      files: [
        { filename: "image001.png", mimeType: "image/png", content: picture, cid: "a" },
        { filename: "image001.png", mimeType: "image/png", content: Buffer.from("other"), cid: "b" },
      ],
    },
    mail("2", "The footer"),
    mail("3", "Lunch"),
  );
  const entry = (threadId: string, actionType: string, actionDescription: string) => ({
    threadId,
    actionType,
    actionDescription,
  });
  // The agent says nothing about thread t2. That mail has to be offered anyway, and it becomes the
  // card "The footer".
  steerAgent(sandbox.agentDir, {
    printAnswers: [
      {
        system: "classify a batch",
        answer: {
          emails: [entry("t1", "todo", "Move the newsletter form."), entry("t3", "reply", "Say yes.")],
        },
      },
    ],
  });
  const server = await startServer(sandbox);
  const page = await openBoard(server.url);

  await openGmailOptions(page);
  await page.getByRole("switch", { name: "Gmail" }).click();
  await button(page, "Options of Gmail").click();
  const options = page.getByRole("dialog", { name: "Gmail settings" });
  await options.getByText("This build has no Google OAuth client configured, so").waitFor();
  await options.getByLabel("Google OAuth Client ID").fill("client");
  await options.getByLabel("Google OAuth Client Secret").fill("secret");
  await page.keyboard.press("Enter");
  await options.getByText("Connect Gmail to read").waitFor();
  // Starts to wait before the click. A popup that opened before anyone listened would be missed.
  const [popup] = await Promise.all([page.waitForEvent("popup"), button(page, "Connect Gmail").click()]);
  await popup.getByRole("heading", { name: "Gmail connected" }).waitFor();
  await popup.close();
  await options.getByText("Gmail connected as me@agency.example.").waitFor();
  await options.getByRole("button", { name: "Close" }).click();
  await page.keyboard.press("Escape");

  const openMails = async () => {
    await button(page, "Task ▾").click();
    await page.getByRole("menuitem", { name: "From Email" }).click();
    await page.getByRole("button", { name: "By sender" }).click();
    await page.getByLabel("Sender").fill("@client.example");
    await button(page, "Fetch").click();
  };
  await openMails();
  await page.getByText("Move the newsletter form.").first().waitFor();
  // Unticks the last of the three mails, "Lunch", which leaves two to create and one to skip.
  await page.getByRole("checkbox").last().click();
  await button(page, "Create 2 + skip 1").click();
  await page.getByRole("dialog").waitFor({ state: "detached" });
  const cards = await site.board.getCards("backlog");
  // Drops a prefix in brackets, so "[x] The footer" would count as "The footer". Sorting makes the
  // order of the cards irrelevant.
  expect(cards.map(({ title }) => title.replace(/^\[.*?\] /, "")).sort()).toEqual([
    "The footer",
    "The newsletter",
  ]);
  const folder = join(sandbox.dataDir, "projects/site/email-attachments/t1");
  expect(readdirSync(folder).sort()).toEqual(["image001-2.png", "image001.png"]);
  expect(readFileSync(join(folder, "image001.png"))).toEqual(picture);
  // If the label is missing, the empty string is looked up instead and the check below fails. The
  // skipped mail has the label too, which is why fetching again finds nothing.
  const imported = google.labels.find(({ name }) => name === "Plenara/Imported")?.id;
  expect(google.mails.map(({ labels }) => labels?.includes(imported ?? ""))).toEqual([true, true, true]);
  await openMails();
  await page.getByText("No unread messages match that sender.").waitFor();
  await page.keyboard.press("Escape");

  await page.getByText("The newsletter").first().click();
  await button(page, "Fetch images from email").click();
  const assets = join(sandbox.dataDir, "projects/site/card-assets");
  // The pictures arrive some time after the click and lie in subfolders, so this polls and reads
  // the folder recursively.
  await expect
    .poll(() => readdirSync(assets, { recursive: true }).filter((name) => `${name}`.endsWith("png")))
    .toHaveLength(2);

  const agent = await openMcpClient(sandbox, ["gmail-draft-mcp"]);
  const draft = { to: "Zoë <zoe@client.example>", subject: "Hello", html: "<p>Hi</p>", text: "Hi" };
  expect(await agent.callTool("create_draft", draft)).toEqual({
    text: '{"draftId":"draft-1"}',
    isError: false,
  });
  await agent.end();
  // A mail header may hold only ASCII, so the name with "ë" is encoded. The address stays readable
  // outside the encoded part.
  expect(google.drafts.get("draft-1")).toContain("To: =?UTF-8?B?Wm/Dqw==?= <zoe@client.example>\r\n");

  google.tokens.revokeAll();
  // Only the next request for the mails is refused. Later ones get through again, so the account
  // can be used after it is reconnected.
  google.replace("GET /gmail/v1/users/me/messages", { status: 401, json: {}, times: 1 });
  await page.keyboard.press("Escape");
  await button(page, "Task ▾").click();
  await page.getByRole("menuitem", { name: "From Email" }).click();
  await button(page, "Refresh").click();
  await page.getByText("Gmail access has lapsed. Reconnect Gmail. Open").waitFor();
  await button(page, "Cancel").click();
  await openGmailOptions(page);
  await button(page, "Options of Gmail").click();
  // `options` still works for the reopened dialog, because a locator searches the page anew each
  // time.
  await options.getByText("Gmail access has lapsed.").waitFor();
  // The promise is kept without awaiting it, so that the click below can open the popup it waits
  // for.
  const again = page.waitForEvent("popup");
  await button(page, "Reconnect Gmail").click();
  await (await again).getByRole("heading", { name: "Gmail connected" }).waitFor();
  await options.getByText("Gmail connected as me@agency.example.").waitFor();
  await button(page, "Disconnect").click();
  await options.getByText("Connect Gmail to read").waitFor();
  expect(existsSync(join(sandbox.dataDir, "google/credentials.json"))).toBe(false);
  // Covers all stages above, including the draft, and ignores upper and lower case.
  expect(google.requests.filter(({ path }) => /send/i.test(path))).toEqual([]);
});
