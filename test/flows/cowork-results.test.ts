/*
 * Follows the files that an agent makes for Cowork, and the links between a result and the chat
 * that continues it. Three ways of starting work give the agent the same orders and return the
 * same shape, so one test body covers them all: wait for the files, approve, resume, and ask for
 * more. The last test needs no agent for its results, because it writes them to disk before the
 * server starts.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { expect, it } from "vitest";
import { type Api, apiOf, openSandbox, startServer } from "../bench/index.js";
import { openCoworkPage, openDesignTeam } from "./design-page.js";

/**
 * `slug` and `cardId` together address the session in the calls below.
 */
interface Work {
  slug: string;
  cardId: string;
  itemId: string;
}

/**
 * Vitest calls `read` again until the matcher passes, and awaits it if it is asynchronous. The
 * result has to be awaited, or the check is lost.
 */
const eventually = <T>(read: () => T) => expect.poll(read, { timeout: 30_000 });

/** The prompt that makes an agent write two files and commit them. */
const orders = (folder: string) =>
  [
    "Please",
    `write: ${folder}/notes.md Notes`,
    `write: ${folder}/result.html <h1>Done</h1>`,
    "commit: All of it",
    "reply: Here it is.",
  ].join("\n");

const STARTS: Record<string, (api: Api) => Promise<Work>> = {
  "a chat": (api) => api.coworker.continueWithClaude.mutate({ title: "Write", prompt: orders("output") }),
  "a chip's run": (api) => api.coworker.runChip.mutate({ chipId: "plan", request: orders("output") }),
  async "a design"(api) {
    const item = await api.coworker.runDna.mutate({
      projectName: "Bakery",
      brandDescription: orders("output/bakery"),
    });
    // `runDna` returns an item instead of a card, so the card's ID is taken from the item's links.
    return { slug: "vediza-dav", cardId: String(item.links?.boardCardId), itemId: item.id };
  },
};

// Each entry is a pair: its name fills the %s, and its function starts the work.
it.each(Object.entries(STARTS))(
  "keeps the files of %s available after it is completed and resumed",
  async (_, start) => {
    const { api, cloud } = await openDesignTeam();
    cloud.registry.chips.push({ id: "plan", family: "marketing", label: "Plan", version: 1, hasSkill: true });
    // The key joins the chip's ID and version, so it has to agree with the entry above: "plan" and
    // 1 give "plan@1".
    cloud.registry.versions.set("plan@1", [{ path: "SKILL.md", content: "How to plan." }]);
    const work = await start(api);
    const { slug, cardId } = work;
    const status = () => api.coworker.sessionStatus.query({ slug, cardId });
    const files = async () => (await status()).files.map(({ name }) => name).sort();
    const made = ["notes.md", "result.html"];
    // Other files may be listed as well; only these two are required.
    await eventually(files).toEqual(expect.arrayContaining(made));
    // Approving has to wait until the agent has finished and the work is up for review.
    await eventually(async () => (await status()).status).toBe("review");

    await api.session.approve.mutate({ slug, taskId: cardId });
    // Read once without polling, because the files must not disappear even briefly.
    expect(await files()).toEqual(expect.arrayContaining(made));
    const page = (await status()).files.find(({ name }) => name === "result.html");
    const { base64 } = await api.coworker.downloadSessionFile.query({ slug, cardId, path: page?.path ?? "" });
    expect(Buffer.from(base64, "base64").toString()).toContain("<h1>Done</h1>");
    // A project can't be removed while it holds work, and the refusal states how much.
    await expect(api.project.remove.mutate({ slug })).rejects.toThrow(/holds 1 piece of work of Cowork/);

    await api.session.resume.mutate({ slug, taskId: cardId });
    await eventually(async () => (await status()).alive).toBe(true);
    const cards = await api.coworker.linkedCardStatus.query({ cards: [{ slug, cardId }] });
    // Resuming doesn't move the card back: it stays in "done" and is only marked as resumed.
    expect(cards[cardId]).toMatchObject({ columnId: "done", isResumed: true });
    await api.coworker.sendReply.mutate({
      slug,
      cardId,
      text: "write: output/more.md More\nreply: And more.",
    });
    // The new file joins the earlier ones instead of replacing them.
    await eventually(files).toEqual(expect.arrayContaining([...made, "more.md"]));
  },
);

it("links a chat to the result that it continues, and back", async () => {
  const sandbox = openSandbox();
  const at = "2026-11-30T10:00:00.000Z";
  const items = ["research", "marketing"].map((type) => ({
    ...{ id: type, type, title: `A ${type}`, input: {}, status: "ready", createdAt: at, updatedAt: at },
    output: { title: `A ${type}`, body: `Found by ${type}.` },
  }));
  mkdirSync(`${sandbox.dataDir}/coworker`, { recursive: true });
  writeFileSync(`${sandbox.dataDir}/coworker/items.json`, JSON.stringify(items));
  const { url } = await startServer(sandbox);
  const prompt = "reply: More of it.";
  for (const { id: itemId, title } of items)
    await apiOf({ url }).coworker.continueWithClaude.mutate({ itemId, title, prompt });
  const page = await openCoworkPage(url);
  for (const { title, output } of items) {
    // The chat was given the title of its item, so more than one element can match.
    await page.getByTitle(title, { exact: true }).first().click();
    const more = page.getByText("More of it.", { exact: true });
    await more.waitFor({ timeout: 60_000 });
    await page.getByRole("button", { name: "Result", exact: true }).click();
    await page.getByText(output.body).waitFor();
    // Leaves the result by whichever of the two buttons is shown. The chat's answer has to be
    // visible again afterwards.
    await page
      .getByRole("button", { name: /^(Back|Close)$/ })
      .last()
      .click();
    await more.waitFor();
  }
});
