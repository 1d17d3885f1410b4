/*
 * Checks that an answer chosen by its index reaches the agent as the right keystrokes. For each
 * kind of question, an injected text makes the agent ask, the test answers through the manager,
 * and both the agent's log and the raw bytes it received are compared. Unsuitable calls are tried
 * before and after the answer.
 */
import { expect, it } from "vitest";
import { agentEvent, agentLog, bytesReceived } from "../../../test/bench/index.js";
import { openFocus } from "../manager/manager.fixture.js";

const DOWN = "\x1b[B";

it("answers each kind of question on the agent's screen with the right keys", async () => {
  const { sandbox, manager, id, begin } = await openFocus();
  const { pid } = await begin();
  // Notes how many bytes the agent has received once the question is visible, so that later only
  // the bytes after it are compared.
  const ask = async (order: string) => {
    await manager.injectText(id, order);
    await expect.poll(() => manager.currentPrompt(id)).not.toBeNull();
    return { menuId: manager.currentPrompt(id)?.id ?? "", from: bytesReceived(sandbox.agentDir, pid).length };
  };
  const answers = () => agentLog(sandbox.agentDir).filter(({ event }) => event === "answer");
  // With eleven options, index 9 is the tenth, which no single digit can select, so nine Down keys
  // and Enter are expected.
  const many = Array.from({ length: 11 }, (_, at) => `Colour${at + 1}`).join(" | ");
  for (const [order, index, keys, label] of [
    ["ask: First | Red | Green | Blue", 1, "2", "Green"],
    ["choose: Second | Red | Green | Blue", 2, `${DOWN}${DOWN}\r`, "Blue"],
    ["choose: Third | Red | Green", 0, "\r", "Red"],
    [`ask: Fourth | ${many}`, 9, `${DOWN.repeat(9)}\r`, "Colour10"],
  ] as const) {
    const { menuId, from } = await ask(order);
    const busy = manager.injectText(id, "more");
    await expect(busy).rejects.toThrow("Claude is waiting for an answer. Answer it first.");
    await expect(manager.answerPrompt(id, menuId, 20)).rejects.toThrow("That prompt has no such option");
    const count = answers().length;
    expect(await manager.answerPrompt(id, menuId, index)).toEqual({ freeText: false });
    await expect.poll(answers).toHaveLength(count + 1);
    expect(answers().at(-1)).toMatchObject({ label });
    // Also proves that the two refused calls above typed nothing.
    expect(bytesReceived(sandbox.agentDir, pid).subarray(from).toString()).toBe(keys);
    await expect.poll(() => manager.currentPrompt(id)).toBeNull();
    // The question is gone, so keys sent for its old id would land in whatever the agent shows
    // now.
    const late = manager.answerPrompt(id, menuId, index);
    await expect(late).rejects.toThrow("That prompt is no longer on Claude's screen");
  }
  await manager.kill(id);
  await expect(manager.injectText(id, "more")).rejects.toThrow("Session is not running");
  await agentEvent(sandbox.agentDir, "exit");
});
