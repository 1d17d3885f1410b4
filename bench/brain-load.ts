/*
 * Finds how long the server stops responding while it loads a long PDF and a large Word document
 * from a Drive folder. The accounts, settings, agent answers and load profile are all in place
 * before the server starts. Each round then adds two new files, starts a sync, polls the job until
 * it ends and asks the watched server for its longest stops since the sync began. The middle round
 * is the result.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { BrainLoadProfile } from "../common/records/brain-load.js";
import { getBrainLoadPath } from "../server/store/paths.js";
import { makeDocx, makePdf } from "../test/bench/documents.js";
import { openGoogleAccount } from "../test/bench/google.js";
import { runProgram } from "../test/bench/program.js";
import { openTeamCloud } from "../test/bench/team-cloud.js";
import { steerAgent } from "../test/stand-ins/claude/control.js";
import { startWatchedServer } from "./loop-stops.js";
import { type Measured, middleOf, type Row } from "./measure.js";
import { apiOf, withSite } from "./site.js";

const PAGES = 300;
const WORD_BYTES = 10_000_000;
const ROUNDS = 3;

const setup: BrainLoadProfile = {
  clientSlug: "acme",
  clientName: "Acme",
  sources: {
    geminiNotes: { enabled: false, folderIds: [] },
    drive: { folderIds: ["contracts"], fileIds: [] },
    gmail: { labelIds: [], query: "" },
  },
  domains: [],
  agent: { agentId: "claude", model: null },
  schedule: "manual",
  backfillFrom: "2026-01-01",
  itemCap: 50,
  saveTo: null,
};

function stopsWhileLoading(): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    const [cloud, google] = await Promise.all([openTeamCloud(), openGoogleAccount()]);
    // A process gets its environment when it starts, so this comes before the first program of the
    // sandbox is run.
    Object.assign(sandbox.env, google.env);
    google.connect(sandbox.dataDir);
    cloud.brains.brains.push({ slug: "acme", name: "Acme", projects: [] });
    const settings = { enabled: true, workersUrl: cloud.url, mcpTransport: "http", apiToken: cloud.token };
    await runProgram(sandbox, ["config", "set", "cloud", JSON.stringify(settings)]);
    steerAgent(sandbox.agentDir, {
      printAnswers: [
        { system: "You extract durable", answer: { candidates: [] } },
        { answer: { profile: "Warehouses matter." } },
      ],
    });
    // The slug has to be the one in setup and in the call of syncNow, since it selects the profile
    // to load.
    const path = getBrainLoadPath("acme", "config.json");
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, JSON.stringify(setup));

    const line = "The team works with nine brown warehouses, and each of them has a gate.";
    const page = Array.from({ length: 60 }, () => line).join("\n");
    const pdf = makePdf(Array.from({ length: PAGES }, () => page));
    // The line has 71 characters, so the division gives 140,845.07, and Array.from drops the
    // fraction: 140,845 paragraphs, just under 10 MB of text.
    const word = makeDocx(Array.from({ length: WORD_BYTES / line.length }, () => line));
    const server = await startWatchedServer(sandbox);
    const { brainLoad } = apiOf(server);
    // An unmeasured first call, made before any round begins.
    await brainLoad.list.query();
    const rounds: Measured[] = [];
    for (let round = 1; round <= ROUNDS; round++) {
      // The round is part of the id, so every sync finds two files it has not seen. It is also the
      // last digit of the day, which keeps the date valid for rounds 1 to 9 only.
      const file = (id: string, mimeType: string, content: Buffer) => ({
        ...{ id: `${id}-${round}`, name: id, mimeType, content, parent: "contracts" },
        modifiedTime: `2026-02-0${round}T10:00:00.000Z`,
      });
      google.files.push(
        file("pdf", "application/pdf", pdf),
        file("word", "application/vnd.openxmlformats-officedocument.wordprocessingml.document", word),
      );
      // Taken after the files are added, so that preparing them does not count.
      const begin = Date.now();
      const { jobId } = await brainLoad.syncNow.mutate({ clientSlug: "acme" });
      let job = await brainLoad.job.query({ jobId });
      // Polls without a time limit: the loop ends only when the job reports something other than
      // running.
      while (job.status === "running") {
        await new Promise((resolve) => setTimeout(resolve, 100));
        job = await brainLoad.job.query({ jobId });
      }
      // A load that broke off early would show short stops, so it must not pass as a result.
      if (job.status === "failed") throw new Error(job.error);
      rounds.push(server.longestStops(begin));
    }
    return middleOf(rounds);
  });
}

export const brainLoadRow: Row = {
  path: `longest stop while ${PAGES} PDF pages, 10 MB Word load`,
  tool: "an idle process",
  unit: "ms",
  aim: { atMost: 50 },
  measure: stopsWhileLoading,
};
