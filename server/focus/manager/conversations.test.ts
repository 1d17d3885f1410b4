import { expect, it } from "vitest";
import { agentEvent } from "../../../test/bench/index.js";
import { followClear } from "./conversations.js";
import { openFocus } from "./manager.fixture.js";

it("follows an agent into the conversation that it began with /clear", async () => {
  const { place, manager, id, record, store, begin } = await openFocus({ name: "Research" });
  await begin();
  await agentEvent(place.agentDir, "command-typed");
  expect(await followClear(store, id)).toBeNull();

  await manager.injectText(id, "/clear");
  const { sessionId } = await agentEvent(place.agentDir, "command-typed", ({ name }) => name === "clear");
  const other = await store.duplicate(id);
  await store.setClaudeSessionId(other.id, String(sessionId));
  expect(await followClear(store, id)).toBeNull();
  await store.delete(other.id);
  expect(await followClear(store, id)).toBe(sessionId);
  expect(await record()).toMatchObject({ claudeSessionId: sessionId });
  expect(await manager.canResume(await record())).toBe(true);
});
