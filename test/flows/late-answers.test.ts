/*
 * Checks how the page copes with answers that come late or not at all, while its user has moved
 * on. The server's procedures are replaced by functions of the test, and `later` holds a call open
 * until the test has brought the page into the state it wants. Each test then gives the answer and
 * checks that it changes only what it should: not another dialog, and not text typed in the
 * meantime.
 */
import { TRPCError } from "@trpc/server";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { expectPageError, openPage } from "../bench/index.js";
import { serveBoard } from "./board-page.js";
import { serveFrame } from "./frame-page.js";

const button = (page: Page, name: string | RegExp) => page.getByRole("button", { name, exact: true });
const dialog = (page: Page, name: string) => page.getByRole("dialog", { name });

/** Opens the page on the screen that its user saw last. */
async function openMode(url: string, mode: string): Promise<Page> {
  const localStorage = [{ name: "voxbury:appMode", value: mode }];
  return openPage(url, { storageState: { cookies: [], origins: [{ origin: url, localStorage }] } });
}

/** Calls that stay unanswered until the test calls `give`, which answers the oldest one. */
function later() {
  const waiting: ((answer: unknown) => void)[] = [];
  return {
    ask: () => new Promise((resolve) => waiting.push(resolve)),
    // The request reaches the server some time after the click that causes it, so this waits for
    // it before answering. With two calls open, the first `give` answers the first call.
    async give(answer: unknown) {
      await expect.poll(() => waiting.length).toBeGreaterThan(0);
      waiting.shift()?.(answer);
    },
  };
}

it("closes only the dialog that sent the request", async () => {
  const removal = later();
  const lab = (id: string, name: string) => ({
    ...{ id, name, linkedDir: "/home/ann/site", updatedAt: "2026-11-30T10:00:00.000Z" },
    ...{ boardCount: 1, nodeCount: 1, pendingProposals: 0 },
  });
  const { url, calls } = await serveFrame({
    "blueprint.listAll": () => [lab("one", "Shop"), lab("two", "Blog")],
    "blueprint.remove": removal.ask,
  });
  const page = await openMode(url, "lab");
  const ask = async (name: string) => {
    const row = page.getByRole("listitem").filter({ hasText: name });
    await row.getByRole("button", { name: "Delete blueprint" }).click();
    await page.getByText(`Delete "${name}" permanently?`).waitFor();
  };
  await ask("Shop");
  await button(page, "Delete").click();
  // Closes the dialog for "Shop" while its removal is still unanswered, so that the answer arrives
  // when the dialog for "Blog" is open.
  await page.keyboard.press("Escape");
  await ask("Blog");
  const reads = () => calls.filter(({ procedure }) => procedure === "blueprint.listAll").length;
  const before = reads();
  await removal.give({ ok: true });
  // The new read of the list shows that the page has dealt with the answer. Without this wait, the
  // check below could pass simply because it ran too early.
  await expect.poll(reads).toBeGreaterThan(before);
  expect(await page.getByText('Delete "Blog" permanently?').isVisible()).toBe(true);
});

it("reports that the team cloud doesn't respond, without trying again first", async () => {
  const silence = "The team cloud did not answer within 30 s.";
  const { url, calls } = await serveBoard(
    { cards: [], dependencies: [] },
    {
      "board.getCards": () => {
        // Thrown at once, so the test sees the message about 30 s without spending them.
        throw new TRPCError({ code: "TIMEOUT", message: silence });
      },
    },
  );
  const page = await openPage(url);
  expectPageError(page, /./);
  await page.getByRole("navigation", { name: "Projects" }).getByText("Site", { exact: true }).click();
  await page.getByText(silence).first().waitFor();
  const reads = calls.filter(({ procedure }) => procedure === "board.getCards");
  // Equal numbers mean that no input was sent twice. A repeated attempt would add a read but no
  // new input, such as 2 reads against 1 distinct input.
  expect(reads.length).toBe(new Set(reads.map(({ input }) => JSON.stringify(input))).size);
});

it("keeps the text and the caret of a user who goes on typing", async () => {
  const [preview, better] = [later(), later()];
  const skill = { id: "ads", label: "Ads", description: "Writes ads", sampleSummary: "", hasSkill: true };
  const { url } = await serveFrame({
    "coworker.listProjects": () => [],
    "coworker.linkedCardStatus": () => ({}),
    "capabilities.catalog": () => ({
      groups: [{ id: "paid", label: "paid", skills: [{ ...skill, inputs: [], result: null }] }],
      available: true,
    }),
    "capabilities.preview": preview.ask,
    "coworker.enhancePrompt": better.ask,
  });
  const page = await openMode(url, "coworker");
  const open = async () => {
    await button(page, "Marketing").click();
    await page.getByRole("button", { name: /Writes ads/ }).click();
  };
  await open();
  const field = page.getByLabel("Ads request");
  await field.pressSequentially("Ads for ");
  await preview.give({ own: null, canMake: true, reviewSample: null });
  await page.getByText("What you'll get · example").waitFor();
  // Types through the keyboard and not through `field`, so the letters go wherever the focus and
  // the caret are. If the preview's answer had moved either, the text would come out differently.
  await page.keyboard.type("a bakery");
  expect(await field.inputValue()).toBe("Ads for a bakery");

  const enhance = dialog(page, "Ads").getByRole("button", { name: "Enhance" });
  await enhance.click();
  // The click on "Enhance" took the focus, so this returns it to the field and puts the caret
  // behind the text.
  await field.press("End");
  await page.keyboard.type(" in Graz");
  await better.give({ text: "Write three ads" });
  await page.getByText("You continued typing, so your text was not changed.").waitFor();
  expect(await field.inputValue()).toBe("Ads for a bakery in Graz");

  // If the user has closed the dialog, the new text is there next time, and "Undo" still works.
  await enhance.click();
  await page.keyboard.press("Escape");
  // `give` waits for the request, so closing the dialog straight after the click can't make the
  // test answer too soon.
  await better.give({ text: "Write three ads" });
  await open();
  // The dialog may open before the answer has reached the page, hence the polling. `field` is a
  // locator, so it finds the input of the newly opened dialog.
  await expect.poll(() => field.inputValue()).toBe("Write three ads");
  // Closing and opening once more shows that the text for "Undo" outlives the dialog, not just the
  // new text.
  await page.keyboard.press("Escape");
  await open();
  await button(page, "Undo").click();
  expect(await field.inputValue()).toBe("Ads for a bakery in Graz");
});
