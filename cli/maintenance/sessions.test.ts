/*
 * Runs closeRecord against a session store and checks that it refuses an outdated timestamp but
 * accepts the current one.
 */
import { expect, it } from "vitest";
import { ProjectRegistry } from "../../server/store/projects/project-registry.js";
import { SessionManager } from "../../server/store/sessions/session-manager.js";
import { closeRecord } from "./sessions.js";

it("doesn't close a record that has changed since it was checked", async () => {
  await new ProjectRegistry().add("", "Site");
  const sessions = new SessionManager("site");
  const { taskId, updatedAt } = await sessions.create("a1b2c", "/work");
  const judged = { projectSlug: "site", taskId, updatedAt };
  // ISO timestamps count in milliseconds. Without this pause, both writes could carry the same
  // updatedAt, and the outdated call would go through.
  await new Promise((resolve) => setTimeout(resolve, 2));
  await sessions.setState(taskId, "running");
  await expect(closeRecord(judged)).rejects.toThrow("it was changed");
  const record = await sessions.get(taskId);
  expect(record?.state).toBe("running");
  // The same call passes once it carries the current timestamp.
  await closeRecord({ ...judged, updatedAt: record?.updatedAt ?? "" });
  expect(await sessions.get(taskId)).toMatchObject({ state: "completed", workspacePath: "/work" });
});
