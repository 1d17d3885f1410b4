import { afterEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { onFailedChange } from "../../kit/changes-under-way.js";
import { queryClient } from "../../kit/rpc.js";
import { showToast, subscribeToasts } from "../../kit/toast-store.js";
import {
  clearFolderTrustPrompt,
  continueRefused,
  subscribeFolderTrustPrompt,
} from "../folder-trust-prompt.js";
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

  describe("in a folder that isn't allowed yet", () => {
    const folder = "/home/ann/shop";

    /** Refuses the first start, and answers the question about the folder with `answer`. */
    function refuseOnce(answer: () => unknown) {
      const start = vi.fn(async () => ({ taskId: "c1" }));
      start.mockImplementationOnce(() => {
        throw new Refusal("Allow the folder first.", { type: "FOLDER_NOT_TRUSTED", folder });
      });
      answerCalls({ "session.start": start });
      let messages: string[] = [];
      const ends = [
        subscribeToasts((toasts) => {
          messages = toasts.map(({ message }) => message);
        }),
        // `AppProviders` does the same on the real page.
        onFailedChange(offerFolderTrust),
        // The dialog takes a moment, like the user.
        subscribeFolderTrustPrompt((prompt) => {
          if (prompt?.refused && prompt.folder === folder) setTimeout(answer);
        }),
      ];
      onTestFinished(() => {
        for (const end of ends) end();
      });
      return { start, messages: () => messages };
    }

    it("starts the card once the user has allowed the folder", async () => {
      const { start, messages } = refuseOnce(() => {
        expect(continueRefused(folder)).toBe(true);
        clearFolderTrustPrompt();
      });
      expect(await startCard(card)).toBe(true);
      expect(start).toHaveBeenCalledTimes(2);
      expect(messages()).toEqual([]);
    });

    it("explains the refusal if the user doesn't allow it, until they do", async () => {
      const { start, messages } = refuseOnce(clearFolderTrustPrompt);
      expect(await startCard(card)).toBe(false);
      expect(start).toHaveBeenCalledOnce();
      showToast("Something else", "info");
      expect(messages()).toEqual(["Could not start this task: Allow the folder first.", "Something else"]);
      expect(continueRefused(folder)).toBe(false);
      removeRefusalNotices(folder);
      expect(messages()).toEqual(["Something else"]);
    });
  });
});
