import { afterEach, describe, expect, it, vi } from "vitest";
import { onFailedChange } from "../../kit/changes-under-way.js";
import { queryClient } from "../../kit/rpc.js";
import { showToast, subscribeToasts } from "../../kit/toast-store.js";
import { subscribeFolderTrustPrompt } from "../folder-trust-prompt.js";
import { answerCalls, Refusal } from "../page-server.fixture.js";
import { offerFolderTrust, removeRefusalNotices } from "../refusal.js";
import { startCard } from "./start-card.js";

const card = { slug: "shop", cardId: "c1" };

afterEach(() => {
  queryClient.clear();
  vi.unstubAllGlobals();
});

describe("startCard", () => {
  it("starts a card once, however often the button is pressed", async () => {
    const start = vi.fn(async () => ({ taskId: "c1" }));
    answerCalls({ "session.start": start });
    const presses = [startCard(card), startCard(card)];
    expect(await Promise.all(presses)).toEqual([true, false]);
    expect(start).toHaveBeenCalledOnce();
  });

  it("explains why a start was refused, offers to allow the folder, and removes the notice once it is allowed", async () => {
    const folder = "/home/ann/shop";
    answerCalls({
      "session.start": () => {
        throw new Refusal("Allow the folder first.", { type: "FOLDER_NOT_TRUSTED", folder });
      },
    });
    let messages: string[] = [];
    const ends = [
      subscribeToasts((toasts) => {
        messages = toasts.map(({ message }) => message);
      }),
    ];
    const prompts: unknown[] = [];
    // `AppProviders` does the same on the real page.
    ends.push(onFailedChange(offerFolderTrust));
    ends.push(subscribeFolderTrustPrompt((prompt) => prompts.push(prompt)));
    expect(await startCard(card)).toBe(false);
    showToast("Something else", "info");
    expect(messages).toEqual(["Could not start this task: Allow the folder first.", "Something else"]);
    expect(prompts.at(-1)).toEqual({ folder, refused: true });
    removeRefusalNotices(folder);
    expect(messages).toEqual(["Something else"]);
    for (const end of ends) end();
  });
});
