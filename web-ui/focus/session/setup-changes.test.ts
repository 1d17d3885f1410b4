import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { FocusSetupPatch } from "../../../common/records/focus-session.js";
import { queryClient } from "../../kit/rpc.js";
import { answerCalls } from "../../shell/page-server.fixture.js";
import { changeSetup, registerTypedText, storeSetup } from "./setup-changes.js";

interface Update {
  sessionId: string;
  patch: FocusSetupPatch;
}

let sent: FocusSetupPatch[];
let refuse: (patch: FocusSetupPatch) => string | null;

beforeEach(() => {
  sent = [];
  refuse = () => null;
  answerCalls({
    "focus.updateSetup": async ({ sessionId, patch }: Update) => {
      sent.push(patch);
      // Delay the first change. If the other changes didn't wait for it, they would overtake it.
      await new Promise((done) => setTimeout(done, sent.length === 1 ? 20 : 0));
      const reason = refuse(patch);
      if (reason) throw new Error(reason);
      return { id: sessionId, updatedAt: String(sent.length) };
    },
  });
});
afterEach(() => {
  queryClient.clear();
  vi.unstubAllGlobals();
});

it("stores one change after the other, and reverts only the refused one", async () => {
  refuse = ({ name }) => (name ? "That name is taken." : null);
  const skills = [["a"], ["a", "b"], ["a", "b", "c"]];
  const changes = [{ skills: skills[0] }, { name: "x" }, { skills: skills[1] }, { skills: skills[2] }];
  const answers = await Promise.allSettled(changes.map((patch) => changeSetup("one", patch)));
  expect(sent).toEqual(changes);
  expect(answers.map(({ status }) => status)).toEqual(["fulfilled", "rejected", "fulfilled", "fulfilled"]);
  // The refused change must not be sent again.
  await storeSetup("one");
});

it("waits until everything typed and chosen is stored, and reports why it can't be", async () => {
  let typed: string | null = "typed";
  registerTypedText("two", {
    leave: () => {},
    store: async () => {
      if (typed) await changeSetup("two", { name: typed });
      typed = null;
    },
    sendLastWords: () => {},
  });
  const choice = changeSetup("two", { effort: "max" });
  refuse = ({ name }) => (name ? "That name is taken." : null);
  for (let count = 0; count < 2; count += 1)
    await expect(storeSetup("two")).rejects.toThrow("That name is taken.");
  await choice;
  refuse = () => null;
  await storeSetup("two");
  expect(sent).toEqual([{ effort: "max" }, { name: "typed" }, { name: "typed" }, { name: "typed" }]);
  refuse = () => "The disk is full.";
  changeSetup("two", { effort: "low" }).catch(() => {});
  await expect(storeSetup("two")).rejects.toThrow("The disk is full.");
});
