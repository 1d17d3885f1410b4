/*
 * Checks which kind of board `openBoardStore` returns for a project's `meta.json` and the cloud
 * settings, and when it refuses. Each test writes a project to disk with `makeProject`, then opens
 * its board with a config from `configWith`. The token comes from the environment, so it is
 * stubbed before each test and restored after it.
 */
import { writeFile } from "node:fs/promises";
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import type { AppConfig } from "../../../common/records/config.js";
import { getProjectMetaPath } from "../paths.js";
import { BoardManager } from "./board-manager.js";
import { CloudBoardClient } from "./cloud-board-client.js";
import { openBoardStore } from "./open-board-store.js";
import { makeProject } from "./project.fixture.js";

type Cloud = NonNullable<AppConfig["cloud"]>;

const workersUrl = "https://cloud.invalid";
/**
 * The address ends with a slash here but not in the `cloudBrain` of the second case below, and
 * both have to count as the same cloud.
 */
const configWith = (cloud: Partial<Cloud> = {}): Pick<AppConfig, "cloud"> => ({
  cloud: { enabled: true, workersUrl: `${workersUrl}/`, mcpTransport: "http", ...cloud },
});

// Without a token, the cases that expect a `CloudBoardClient` would get the signed-out board
// instead.
beforeEach(() => vi.stubEnv("VOXBURY_API_TOKEN", "token"));
afterEach(() => vi.unstubAllEnvs());

it.each<[string, object, Partial<Cloud>, typeof BoardManager | typeof CloudBoardClient]>([
  ["a project of the team cloud", { cloudSynced: true }, {}, CloudBoardClient],
  ["one bound to this address", { cloudSynced: true, cloudBrain: workersUrl }, {}, CloudBoardClient],
  ["one bound elsewhere", { cloudSynced: true, cloudBrain: "https://other.invalid" }, {}, BoardManager],
  ["a local project", {}, {}, BoardManager],
  ["a cloud switched off", { cloudSynced: true }, { enabled: false }, BoardManager],
  ["a cloud without address", { cloudSynced: true }, { workersUrl: " " }, BoardManager],
  ["a cloud that is no team platform", { cloudSynced: true }, { isPlatform: false }, BoardManager],
])("opens the right board for %s", async (_, meta, cloud, kind) => {
  const slug = await makeProject({ meta });
  const store = await openBoardStore(slug, configWith(cloud));
  // `withLastBoard` wraps the client, so what it returns still has to pass as a
  // `CloudBoardClient`.
  expect(store).toBeInstanceOf(kind);
  expect(store).toMatchObject({ slug });
});

it("doesn't mistake the empty local board for the team's if the token is missing", async () => {
  vi.stubEnv("VOXBURY_API_TOKEN", "");
  const slug = await makeProject({ meta: { cloudSynced: true } });
  const store = await openBoardStore(slug, configWith());
  expect(store).toMatchObject({ slug, signedOut: true });
  const sentence = "Voxbury needs a token. See Settings → Connections → Voxbury.";
  await expect(store.getCards()).rejects.toThrow(sentence);
  await expect(store.moveCard("aaaaa", "done")).rejects.toThrow(sentence);
  // A local project needs no token, because the binding is checked before the token.
  expect(await openBoardStore(await makeProject(), configWith())).toBeInstanceOf(BoardManager);
});

it("does not guess where a project with a damaged meta.json keeps its board", async () => {
  const slug = await makeProject();
  await writeFile(getProjectMetaPath(slug), "{");
  await expect(openBoardStore(slug, configWith())).rejects.toThrow("exists but could not be read");
  // With no cloud configured, the same damaged file doesn't matter, because the board can only be
  // local.
  expect(await openBoardStore(slug, {})).toBeInstanceOf(BoardManager);
});
