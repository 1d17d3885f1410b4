import { afterEach, describe, expect, it, vi } from "vitest";
import { onFailedChange } from "../../kit/changes-under-way.js";
import { queryClient } from "../../kit/rpc.js";
import { dismissToast, subscribeToasts } from "../../kit/toast-store.js";
import { subscribeFolderTrustPrompt } from "../folder-trust-prompt.js";
import { answerCalls, Refusal } from "../page-server.fixture.js";
import { offerFolderTrust } from "../refusal.js";
import { startCard } from "./start-card.js";

const card = { slug: "shop", cardId: "c1" };

afterEach(() => {
  queryClient.clear();
  vi.unstubAllGlobals();
});

describe("startCard", () => {
  it("starts a card once, however often it is pressed", async () => {
    const start = vi.fn(async () => ({ taskId: "c1" }));
    answerCalls({ "session.start": start });
    const presses = [startCard(card), startCard(card)];
    expect(await Promise.all(presses)).toEqual([true, false]);
    expect(start).toHaveBeenCalledOnce();
  });

  it("tells why a start was refused, and offers to allow the folder", async () => {
    const folder = "/home/ann/shop";
    answerCalls({
      "session.start": () => {
        throw new Refusal("Allow the folder first.", { type: "FOLDER_NOT_TRUSTED", folder });
      },
    });
    const messages: string[] = [];
    const ends = [
      subscribeToasts((toasts) => {
        for (const { id, message } of toasts) {
          messages.push(message);
          queueMicrotask(() => dismissToast(id));
        }
      }),
    ];
    const prompts: unknown[] = [];
    // As the page does for every change.
    ends.push(onFailedChange(offerFolderTrust));
    ends.push(subscribeFolderTrustPrompt((prompt) => prompts.push(prompt)));
    expect(await startCard(card)).toBe(false);
    expect(messages).toContain("Could not start this task: Allow the folder first.");
    expect(prompts.at(-1)).toEqual({ folder, refused: true });
    for (const end of ends) end();
  });
});
