/*
 * Compares opening the inbox through the server with sending the same requests to the Gmail test
 * account by hand. A first, unmeasured opening records which requests the server makes, and
 * `askByHand` repeats them one after another. `openInbox` returns its own time, because it first
 * changes the threads of the page, which must not count.
 */
import { openGoogleAccount } from "../test/bench/google.js";
import { startServer } from "../test/bench/server.js";
import { compareTimes, type Measured, type Row } from "./measure.js";
import { apiOf, withSite } from "./site.js";

const THREADS = 20_000;
const FIRST_PAGE = 50;
const RUNS = 15;

function firstPage(): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    const google = await openGoogleAccount();
    // Lifts the limit per minute, so that a quota can't slow down or refuse the repeated openings.
    google.units.perMinute = Number.POSITIVE_INFINITY;
    Object.assign(sandbox.env, google.env);
    google.connect(sandbox.dataDir);
    // `at` falls from 20,000 to 1, so the first mails are the newest. That is why `slice(0,
    // FIRST_PAGE)` below finds the threads of the first page.
    google.mails = Array.from({ length: THREADS }, (_, at) => ({
      id: `m${at}`,
      threadId: `t${at}`,
      at: THREADS - at,
      headers: {
        From: `Ann <ann${at % 300}@client.example>`,
        To: google.emailAddress,
        Subject: `Mail ${at}`,
      },
      body: "Could you have a look at the page for me, please?",
      labels: ["INBOX"],
    }));
    const { inbox } = apiOf(await startServer(sandbox));
    /**
     * Opens the inbox as if for the first time. The server caches each thread until it changes, so this changes them
     * first.
     */
    const openInbox = async () => {
      for (const mail of google.mails.slice(0, FIRST_PAGE)) mail.labels = [...(mail.labels ?? []), "NEW"];
      // Empties the record, so that afterwards it holds the requests of this opening alone.
      google.requests.length = 0;
      const start = performance.now();
      const { threads } = await inbox.list.query({});
      if (threads.length !== FIRST_PAGE) throw new Error(`${threads.length} threads came.`);
      return performance.now() - start;
    };
    await openInbox();
    // `filter` makes a new list, so it survives when later openings empty the record.
    const requests = google.requests.filter(({ path }) => /threads|batch/.test(path));
    const askByHand = async () => {
      for (const { method, path, query, text, headers } of requests) {
        const address = `${google.url}${path}?${new URLSearchParams(query)}`;
        const { authorization = "", "content-type": type = "" } = headers;
        // `fetch` refuses a body on a GET request.
        const body = method === "POST" ? text : undefined;
        const answer = await fetch(address, {
          method,
          headers: { authorization, "content-type": type },
          body,
        });
        await answer.text();
      }
    };
    return compareTimes(RUNS, askByHand, openInbox);
  });
}

export const inboxRow: Row = {
  path: "first page of the inbox, of 20,000 threads",
  tool: "the same requests to Gmail by hand",
  unit: "ms",
  aim: { more: 100 },
  measure: firstPage,
};
