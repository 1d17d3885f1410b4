import { beforeEach, expect, it } from "vitest";
import { clearJobs, getJob, startJob } from "./background-jobs.js";

beforeEach(clearJobs);

it("reports how a job ended, even if it or its callback throws", async () => {
  const ended: (string | undefined)[] = [];
  const done = startJob(
    async (report) => {
      for (let line = 0; line < 60; line++) report(`${line}`);
      return 7;
    },
    () => {
      throw new Error("nobody hears this");
    },
  );
  startJob(
    () => {
      throw new Error("At once.");
    },
    ({ error }) => ended.push(error),
  );
  startJob(
    () => Promise.reject("no error"),
    ({ error }) => ended.push(error),
  );
  expect(done.status).toBe("running");
  await expect.poll(() => ended).toEqual(["At once.", "The job failed."]);
  expect(getJob(done.id)).toMatchObject({ status: "done", result: 7 });
  expect(done.progress).toHaveLength(50);
  expect(done.progress[0]).toBe("10");
});

it("deletes the oldest finished jobs above twenty, but never a running one", async () => {
  const running = startJob(() => new Promise(() => undefined));
  const finished = Array.from({ length: 20 }, (_, index) => startJob(async () => index));
  await expect.poll(() => finished.at(-1)?.status).toBe("done");
  const last = startJob(async () => 1);
  const kept = [running, ...finished, last].filter(({ id }) => getJob(id));
  expect(kept).toHaveLength(20);
  expect(kept).toContain(running);
  expect(kept).toContain(last);
});
