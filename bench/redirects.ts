/*
 * Measures two sides of handling redirects: how long the server's process stops while it reads a
 * large list, and how long a script takes to check where redirects lead. The first sends generated
 * CSV text through the API of a watched server and reports the middle one of three rounds. The
 * second sets up slow pages on a test site and lets curl and the script fetch the same addresses,
 * six at a time.
 */
import { spawn } from "node:child_process";
import { runRedirectScript } from "../server/cowork/seo/scripts/scripts.js";
import { openClientSite } from "../test/bench/client-site.js";
import { apiOf } from "../test/bench/index.js";
import { startWatchedServer } from "./loop-stops.js";
import { compareTimes, type Measured, middleOf, type Row } from "./measure.js";
import { withSite } from "./site.js";

const RULES = 50_000;
const PAGES = 400;

/**
 * With a destination of "/new", index 0 becomes "1,old/page-0,exact,/new,301,,active,". The ids
 * count from 1, the pages from 0.
 */
const map = (count: number, destination: (index: number) => string) =>
  [
    "id,source,matching,destination,type,category,status,ignore",
    ...Array.from(
      { length: count },
      (_, index) => `${index + 1},old/page-${index},exact,${destination(index)},301,,active,`,
    ),
  ].join("\n");

/** Measures how long terminals would be held up while the server reads a large list of redirects. */
function analysis(): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    const server = await startWatchedServer(sandbox);
    const api = apiOf(server);
    const analyse = (text: string) => api.seo.analyse.mutate({ files: [{ name: "map.csv", text }] });
    // A small list goes first, so that work done only on the first call doesn't count in the
    // rounds below.
    await analyse(map(10, () => "/new"));
    const large = map(RULES, (index) => `https://shop.example/new/page-${index}/`);
    const rounds: Measured[] = [];
    for (let round = 0; round < 3; round += 1) {
      // Taken anew in each round, so that the stops asked for are those since this round began,
      // not those of an earlier one.
      const since = Date.now();
      await analyse(large);
      rounds.push(server.longestStops(since));
    }
    return middleOf(rounds);
  });
}

/**
 * Resolves when the child exits, whatever its exit code, and rejects if it can't be started. The
 * input goes to its stdin, which is then closed, so a program that reads to the end can finish.
 */
function run(command: string, args: readonly string[], input: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, { stdio: ["pipe", "ignore", "ignore"] });
    child.on("error", reject);
    child.on("exit", () => resolve());
    child.stdin.end(input);
  });
}

/** Measures checking the destinations of redirects. Each page takes 50 ms to answer, like on a real site. */
function destinations(): Promise<Measured> {
  return withSite(async () => {
    const site = await openClientSite();
    // At six at a time, 400 pages need at least 67 turns of 50 ms, about 3.4 seconds. Neither side
    // can be faster than that.
    for (let index = 0; index < PAGES; index += 1) {
      site.pages[`/new/${index}`] = (response) => setTimeout(() => response.end("Page"), 50);
    }
    const urls = Array.from({ length: PAGES }, (_, index) => `${site.url}/new/${index}`);
    // Curl reads this from stdin because of `--config -`. Each address needs an output of its own,
    // so the line is repeated for every one.
    const config = urls.map((url) => `url = ${url}\noutput = /dev/null\n`).join("");
    const csv = ["source,destination,type", ...urls.map((url, index) => `/old/${index},${url},301`)].join(
      "\n",
    );
    return compareTimes(
      3,
      () => run("curl", ["--silent", "--parallel", "--parallel-max", "6", "--config", "-"], config),
      async () => {
        // Six workers match curl's limit above. With another number the two times would not be
        // comparable.
        const { error } = await runRedirectScript("validate_destinations", csv, ["--workers", "6"]);
        if (error) throw new Error(error);
      },
    );
  });
}

export const redirectRows: Row[] = [
  {
    path: `longest stop while ${RULES.toLocaleString("en")} redirects are read`,
    tool: "an idle process",
    unit: "ms",
    aim: { atMost: 50 },
    measure: analysis,
  },
  {
    path: `checking ${PAGES} destinations`,
    tool: "curl with six at a time",
    unit: "ms",
    aim: { times: 1.2 },
    measure: destinations,
  },
];
