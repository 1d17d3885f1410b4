import { beforeAll, expect, it } from "vitest";
import { agentEvent, agentLog, bytesReceived, releaseAgent } from "../bench/index.js";
import { buildSessionServer, git, openSite, promptsOf, reaches, startsOf } from "./session-server.js";

beforeAll(buildSessionServer);

it("starts a card", async () => {
  const site = await openSite();
  const { place } = site;
  const id = await site.addCard({ prompt: "First line\n\nwrite: a.txt hello\ncommit: Add a\nreply: Fixed." });
  const server = await site.serve();
  const t = Date.now();
  try {
    console.log(await server.session.start.mutate({ slug: "site", cardId: id }));
    console.log("took", Date.now() - t);
    await reaches(site, id, "review");
    console.log("took", Date.now() - t);
  } finally {
    console.log(server.program.stdout(), server.program.stderr());
    console.log(agentLog(place.agentDir).filter((e) => e.event !== "bytes"));
    console.log(JSON.stringify(bytesReceived(place.agentDir).toString()));
    console.log(await site.record(id));
  }
});
