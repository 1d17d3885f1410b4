import { renameSync } from "node:fs";
import { userInfo } from "node:os";
import { join } from "node:path";
import { expect, it } from "vitest";
import { fileSandbox } from "../../../test/bench/index.js";
import { findLivingSessions } from "./living-sessions.js";
import { createTmuxSession, killTmuxServer } from "./tmux.js";

it("distinguishes living sessions from those that are gone", async () => {
  const { tmpDir, tmuxDir } = fileSandbox();
  const sockets = ["voxbury-a", "voxbury-b", "voxbury-lost"];
  for (const socket of sockets) await createTmuxSession(socket, tmpDir, "sleep", ["100"], process.env);
  await killTmuxServer("voxbury-b");
  const file = join(tmuxDir, `tmux-${userInfo().uid}`, "voxbury-lost");
  renameSync(file, `${file}-elsewhere`);
  const many = Array.from({ length: 100 }, (_, index) => `voxbury-none${index}`);
  expect([...(await findLivingSessions([...many, ...sockets]))]).toEqual(["voxbury-a", "voxbury-lost"]);
});
