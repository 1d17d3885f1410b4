import { randomBytes } from "node:crypto";
import { openGoogleAccount } from "../test/bench/google.js";
import { startWatchedServer } from "./loop-stops.js";
import { type Measured, middleOf, type Row } from "./measure.js";
import { apiOf, withSite } from "./site.js";

const MAIL_BYTES = 1_000_000;
const FILE_BYTES = 25_000_000;
const ROUNDS = 3;

function stopsWhileReading(): Promise<Measured> {
  return withSite(async ({ sandbox }) => {
    const google = await openGoogleAccount();
    Object.assign(sandbox.env, google.env);
    google.connect(sandbox.dataDir);
    // The line has 68 characters. `repeat` drops the fraction of 14,705.88, so the body has
    // 999,940 characters.
    const line = "<p class='x'>The <b>newsletter</b> form&nbsp;is too <i>low</i>.</p>\n";
    google.mails.push({
      ...{ id: "mail", threadId: "thread", at: 0, headers: {}, labels: [] },
      body: line.repeat(MAIL_BYTES / line.length),
      mimeType: "text/html",
      files: [{ filename: "film.mp4", mimeType: "video/mp4", content: randomBytes(FILE_BYTES) }],
    });
    const server = await startWatchedServer(sandbox);
    const { gmail } = apiOf(server);
    const rounds: Measured[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const begin = Date.now();
      await gmail.fetchThreadBody.mutate({ messageId: "mail" });
      const thread = { slug: "site", threadId: "thread", gmailUrl: "https://mail.example/thread" };
      const { errors } = await gmail.downloadAttachments.mutate(thread);
      // Failed downloads come back as a list. Without this check, a round that downloaded nothing
      // would count as one with short stops.
      if (errors.length > 0) throw new Error(errors.join("; "));
      rounds.push(server.longestStops(begin));
    }
    return middleOf(rounds);
  });
}

export const mailRow: Row = {
  path: "longest stop while a mail comes with 25 MB of files",
  tool: "an idle process",
  unit: "ms",
  aim: { atMost: 50 },
  measure: stopsWhileReading,
};
