/*
 * Follows a refused token from the board to the settings and back. The cloud's set of tokens
 * decides what is accepted, so the test takes Ann's token away there, adds another and enters it
 * in the page.
 */
import { expect, it } from "vitest";
import { expectPageError, openPage } from "../bench/index.js";
import { openMachineTeam } from "./team-machines.fixture.js";

it("links a board whose token is refused to the settings, where a new token restores it", async () => {
  const { ann, cloud } = await openMachineTeam();
  const card = { slug: "shop", title: "Tax", prompt: "Fix it", columnId: "backlog" };
  await ann.api.board.createCard.mutate({ ...card, isolation: "worktree", baseRef: "main" });
  // The card is created while the token still works, so its return at the end proves that the
  // board has recovered.
  cloud.tokens.delete(ann.token);
  const page = await openPage(ann.url);
  expectPageError(page, /403/);
  await page.getByRole("button", { name: "Shop" }).first().click();
  await page.getByText("Voxbury doesn't accept this computer's token.").first().waitFor();
  await page.getByRole("button", { name: "Settings → Connections → Voxbury" }).first().click();
  const settings = page.getByRole("dialog", { name: "Settings" });
  await settings.getByText("Voxbury doesn't accept this token. Enter a token.").waitFor();
  expect(await settings.getByText("Voxbury sync configured").count()).toBe(0);

  cloud.tokens.add("new-token");
  const enter = async (token: string) => {
    await settings.getByRole("textbox", { name: "API Token" }).fill(token);
    await page.keyboard.press("Enter");
  };
  await enter("new-token");
  await settings.getByText("Voxbury sync configured").waitFor();
  const refusal = { status: 403, json: { error: "Invalid API token" } };
  // Refuses only the mistyped token, and only after 300 ms, so the page first has to wait for the
  // verdict. "new-token" stays valid, and entering it again needs no change in the cloud.
  cloud.replace("* /**", { ...refusal, delayMs: 300, when: ({ token }) => token === "new-tokem" });
  await enter("new-tokem");
  await settings.getByText("Voxbury doesn't accept this token. Enter a token.").waitFor();
  await enter("new-token");
  await settings.getByText("Voxbury sync configured").waitFor();
  await page.keyboard.press("Escape");
  await page.getByText("Tax").first().waitFor();
});
