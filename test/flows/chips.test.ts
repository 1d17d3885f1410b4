/*
 * Takes chips through the admin page from draft to publication, with each member in their own
 * browser page and the registry as the shared state. The tests act through the page and then read
 * the registry, or change the registry directly to stage what another person did meanwhile.
 * Together they cover the review between an author and a reviewer, the reopening of a draft,
 * conflicts between two windows, and work by keyboard alone. A page can show an old list until it
 * is loaded again, so the order of visits to the list matters.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { agentEvent, expectPageError, openPage, releaseAgent, steerAgent } from "../bench/index.js";
import { addChip, chipRow, openAdmin, openChipTeam } from "./chip-page.js";

const button = (page: Page | Locator, name: string) => page.getByRole("button", { name, exact: true });
const skill = (page: Page) => page.getByLabel("Text of SKILL.md");
/**
 * Returns only once the skill's text field is visible, so callers can type or read right away.
 */
const edit = async (page: Page, label: string) => {
  await button(chipRow(page, label), "Edit").click();
  await skill(page).waitFor();
};

it("lets the author revise a chip that a reviewer has sent back, and then publishes it", async () => {
  const { cloud, open } = await openChipTeam();
  addChip(cloud, "audit");
  const ana = await open("ana", { isAdmin: true });
  // The answer applies to the request that mentions a bakery, which is the sample described below.
  // It waits for `sample`, so the editor can be closed and reopened while the sample is being
  // made.
  const answer = { orders: ["until: sample", "write: output/result.md # Three findings"] };
  steerAgent(ana.sandbox.agentDir, { printAnswers: [{ match: "bakery", ...answer }] });

  await edit(ana.page, "Audit");
  await skill(ana.page).fill("# Audit\n\nFirst.\nThen the second.\n");
  await ana.page.getByLabel("What the sample asks for").fill("An audit for a bakery");
  await button(ana.page, "Make review sample").click();
  await agentEvent(ana.sandbox.agentDir, "order", ({ verb }) => verb === "until");
  await ana.page.getByText("Making the review sample.").waitFor();
  // Moves only the cursor, to have the focus in the text when Escape closes the editor.
  await skill(ana.page).press("End");
  await ana.page.keyboard.press("Escape");

  await edit(ana.page, "Audit");
  expect(await skill(ana.page).inputValue()).toContain("Then the second.");
  await ana.page.getByText("Making the review sample.").waitFor();
  // A draft can't be submitted while its sample is still being made.
  expect(await button(ana.page, "Submit for review").isEnabled()).toBe(false);
  await ana.page.keyboard.press("Escape");
  releaseAgent(ana.sandbox.agentDir, "sample");
  // The editor is closed at this point. The sample must reach the draft in the registry without
  // it.
  await expect.poll(() => cloud.registry.drafts.open[0]?.reviewSample, { timeout: 30_000 }).toBeTruthy();
  await edit(ana.page, "Audit");
  await ana.page.getByRole("heading", { name: "Three findings" }).waitFor();
  await button(ana.page, "Submit for review").click();
  await ana.page.getByText("Submitted for review.").waitFor();

  // Changes the tools in the registry itself, so that the reviewer finds `WebFetch` marked as new.
  const [waiting] = cloud.registry.drafts.open;
  if (waiting) waiting.tools = ["Read", "WebFetch"];
  const bea = await open("bea", { isAdmin: true });
  await bea.page.getByText("1 awaiting review, 1 open in total.").waitFor();
  await button(bea.page, "Read").click();
  await bea.page.getByText("Revision of v1. 1 file changed.").waitFor();
  await bea.page.getByText("Fetch web pages (new)").waitFor();
  const changes = bea.page.getByRole("region", { name: "SKILL.md" });
  // The comparison keeps the unchanged line and shows the edited one as a removal and an addition.
  // `arrayContaining` ignores other lines and the order.
  expect((await changes.innerText()).split("\n")).toEqual(
    expect.arrayContaining(["  First.", "- Second.", "+ Then the second."]),
  );
  await bea.page.getByRole("heading", { name: "Three findings" }).waitFor();
  await button(bea.page, "Send back").click();
  // The note has two lines. The list shows just the first, while the registry must get both.
  await bea.page.getByRole("dialog").getByRole("textbox").fill("Say why.\nBe brief.");
  await button(bea.page.getByRole("dialog"), "Send back").click();
  await bea.page.getByText("Sent back: Say why.").waitFor();
  expect(cloud.requestsTo("POST /api/capabilities/*/reject").at(-1)?.body).toMatchObject({
    note: "Say why.\nBe brief.",
  });

  // Going to another section and back makes the page load its list again. Ana's page still has the
  // state from before the review.
  await button(ana.page, "Audit").click();
  await button(ana.page, "Chips").click();
  await ana.page.getByText("Sent back: Say why.").waitFor();
  await edit(ana.page, "Audit");
  await skill(ana.page).fill("# Audit\n\nWith reasons.\n");
  // With an empty request, the revision can be submitted without waiting for another sample.
  await ana.page.getByLabel("What the sample asks for").fill("");
  await button(ana.page, "Submit for review").click();
  await expect.poll(() => cloud.registry.drafts.open[0]?.status).toBe("submitted");

  // The author changes the draft while Bea is reading it, so she must read the new text before she can publish.
  await button(bea.page, "Audit").click();
  await button(bea.page, "Chips").click();
  await button(bea.page, "Read").click();
  await bea.page.getByText("+ With reasons.").waitFor();
  await expect.poll(() => button(bea.page, "Publish").isEnabled()).toBe(true);
  const [draft] = cloud.registry.drafts.open;
  // The hash changes together with the text, so what Bea has read no longer matches the draft and
  // her first attempt to publish must be refused.
  if (draft) Object.assign(draft, { reviewHash: "later", files: [{ path: "SKILL.md", content: "Later." }] });
  // The refusal shows up as an error in the page, so it has to be announced before the click that
  // causes it.
  expectPageError(bea.page, /500/);
  await button(bea.page, "Publish").click();
  await bea.page.getByText("This chip changed while you read it.").waitFor();
  await bea.page.getByText("The author saved a new version while you were reading.").waitFor();
  await bea.page.getByText("+ Later.").waitFor();
  // The new text is on the page now, so the same button works the second time.
  await button(bea.page, "Publish").click();
  await bea.page.getByText("Nothing in flight.").waitFor();

  // Ana's page still has its old list, but must open the published text.
  await edit(ana.page, "Audit");
  expect(await skill(ana.page).inputValue()).toBe("Later.");
});

it("reopens the draft of a new chip with all its fields", async () => {
  const { open } = await openChipTeam();
  const { page } = await open("ana", { isAdmin: true });
  await button(page, "New chip").click();
  await page.getByLabel("Label").fill("Bread");
  await page.getByLabel("Family", { exact: true }).selectOption("proposals");
  await page.getByLabel("Group").fill("bakery");
  await page.getByLabel("Description").fill("All about bread.");
  await skill(page).fill("Knead.");
  await button(page, "Save draft").click();
  await page.getByText("Draft saved.").waitFor();
  await page.keyboard.press("Escape");
  await page.reload();
  await openAdmin(page);
  // The chip exists only as a draft so far. It is opened from the submissions, not with `edit`,
  // which looks for a row in the list of chips.
  await button(page.getByRole("region", { name: "Submissions" }), "Edit").click();
  await skill(page).waitFor();
  expect(await skill(page).inputValue()).toBe("Knead.");
  expect(await page.getByLabel("Family", { exact: true }).inputValue()).toBe("proposals");
  expect(await page.getByLabel("Group").inputValue()).toBe("bakery");
  expect(await page.getByLabel("Description").inputValue()).toBe("All about bread.");
});

it("keeps typed text despite a second window, a lost response and a reload", async () => {
  const { cloud, open } = await openChipTeam();
  addChip(cloud, "audit");
  const { page, server } = await open("ana", { isAdmin: true });
  const second = await openPage(server.url, { beside: page });
  for (const window of [page, second]) expectPageError(window, /500/);
  await openAdmin(second);
  await edit(page, "Audit");
  // Both windows open the chip before either of them saves. From the first save on, the second
  // window works from an outdated state.
  await edit(second, "Audit");
  const saved = () => cloud.registry.drafts.open[0]?.files[0]?.content;

  // The registry stores the draft, but Plenara gets no response and can't reach it for a while.
  const connect = cloud.replace("GET /api/capabilities/submissions", { drop: true });
  cloud.registry.drafts.losesNextAnswer = true;
  await skill(page).fill("First");
  await button(page, "Save draft").click();
  await expect.poll(saved).toBe("First");
  await page.getByRole("dialog").getByText("The chip registry could not be reached.").waitFor();
  connect();
  await skill(page).fill("Second");
  // The registry already has `First`, although the page was never told so. This save must still go
  // through and not be taken for a conflict with someone else's draft.
  await button(page, "Save draft").click();
  await page.getByText("Draft saved.").waitFor();
  expect(saved()).toBe("Second");

  await skill(second).fill("An hour of work");
  await second.getByLabel("Group").fill("ads");
  await button(second, "Save draft").click();
  // The first window has saved meanwhile, so this save ends in an offer to reopen. The editor then
  // shows the stored text, the typed text moves to a region beside it, and the typed group stays
  // in its field.
  await button(second, "Reopen").click();
  await expect.poll(() => skill(second).inputValue()).toBe("Second");
  const mine = second.getByRole("region", { name: "What you typed in SKILL.md" });
  await mine.getByText("An hour of work").waitFor();
  expect(await second.getByLabel("Group").inputValue()).toBe("ads");
  // This text isn't saved before the reload. Both it and the text set aside earlier must come
  // back, and the latter goes away only after a successful save.
  await skill(second).fill("Both");
  await second.reload();
  await openAdmin(second);
  await edit(second, "Audit");
  await mine.getByText("An hour of work").waitFor();
  expect(await skill(second).inputValue()).toBe("Both");
  await button(second, "Save draft").click();
  await expect.poll(saved).toBe("Both");
  await mine.waitFor({ state: "detached" });
});

it("moves, rates and publishes chips by keyboard alone", async () => {
  const { cloud, open } = await openChipTeam();
  for (const id of ["a1", "b2", "c3", "d4", "e5", "f6", "g7"]) addChip(cloud, id);
  // The cloud answers from this same object, so changing it further down changes Ana's rights
  // without opening a new page.
  const rights = { isAdmin: true, canPlatformChips: false };
  const { page } = await open("ana", rights);
  /** Presses a key until the target has the focus, like a user without a pointer. */
  const walkTo = async (target: Locator, key = "Tab") => {
    await target.waitFor();
    for (let steps = 0; steps < 90; steps += 1) {
      // The focus is checked before a key is pressed, so a target that already has it needs no
      // step. The limit of 90 turns an unreachable target into an error instead of an endless
      // loop.
      if (await target.evaluate((element) => element === document.activeElement)) return;
      await page.keyboard.press(key);
    }
    throw new Error("The Tab key doesn't lead there.");
  };
  await walkTo(button(chipRow(page, "F6"), "Move up"));
  // F6 is in sixth place, so five moves bring it to the top. Enter is pressed without walking
  // back, so the focus must stay on the button while the row moves.
  for (let left = 5; left > 0; left -= 1) await page.keyboard.press("Enter");
  const order = () => cloud.registry.chips.map(({ id }) => id).join(" ");
  await expect.poll(order, { timeout: 30_000 }).toBe("f6 a1 b2 c3 d4 e5 g7");
  // Escape doesn't move the focus in a browser. This succeeds only if the button has kept or
  // regained it by itself.
  await walkTo(button(chipRow(page, "F6"), "Move up"), "Escape");

  await walkTo(page.getByRole("combobox", { name: "Review verdict for F6" }));
  // Typing a letter in the focused box picks the option that starts with it, here `keep`.
  await page.keyboard.press("k");
  await expect.poll(() => cloud.registry.chips[0]?.reviewVerdict).toBe("keep");

  await walkTo(button(page, "New chip"), "Shift+Tab");
  await page.keyboard.press("Enter");
  // There is no walk to a field first, so the label must have the focus when the editor opens. The
  // chip's id comes from this label: `Title Check` becomes `title-check`.
  await page.keyboard.type("Title Check");
  await walkTo(skill(page));
  await page.keyboard.type("Check titles.");
  await walkTo(button(page, "Submit for review"));
  await page.keyboard.press("Enter");
  await page.getByText("Submitted for review.").waitFor();
  await walkTo(button(page, "Read"));
  await page.keyboard.press("Enter");
  // Tab skips the button until the text is loaded.
  await expect.poll(() => button(page, "Publish").isEnabled()).toBe(true);
  await walkTo(button(page, "Publish"));
  await page.keyboard.press("Enter");
  await page.getByText("Published.").waitFor();
  expect(cloud.registry.versions.get("title-check@1")?.[0]?.content).toBe("Check titles.");

  // A user who only manages the chips of all organizations sees no others, and moves chips past the hidden ones.
  Object.assign(rights, { isAdmin: false, canPlatformChips: true });
  // A chip without an `orgId` belongs to all organizations. Only A1 and E5 do now, hence the `2
  // chips` below.
  for (const chip of cloud.registry.chips) if (/a1|e5/.test(chip.id)) chip.orgId = null;
  await page.reload();
  await openAdmin(page);
  await page.getByText("2 chips").waitFor();
  expect(await button(page, "Audit").count()).toBe(0);
  await button(chipRow(page, "E5"), "Move up").press("Enter");
  // E5 changes places with A1, the nearest chip above it that Ana can see. That swaps the second
  // and sixth places, and the hidden chips between them stay where they were.
  await expect.poll(order).toBe("f6 e5 b2 c3 d4 a1 g7 title-check");
  await button(page, "Platform").click();
  await page.getByText("Nothing offered.").waitFor();
});
