/*
 * Runs the client email procedures through an in-process caller against a team cloud from the test
 * bench. Before each test, a new cloud, a caller with its address and token, and connections with
 * email configured are set up, so that changed answers don't carry over. The tests compare what
 * callers get with what the cloud received.
 */
import { beforeEach, expect, it } from "vitest";
import { defaultConfig } from "../../../common/records/default-config.js";
import { newClientEmail, openSandbox, openTeamCloud, type TeamCloud } from "../../../test/bench/index.js";
import { createAppCaller } from "../../api/app-router.js";
import { createServerContext } from "../../boot/create-server-context.js";
import { wait } from "../../lib/wait.js";
import { forgetOrgConnections, loadOrgConnections } from "../../store/cloud/org-connections.js";

let cloud: TeamCloud;
let notify: ReturnType<typeof createAppCaller>["notify"];
beforeEach(async () => {
  openSandbox({ apply: true });
  cloud = await openTeamCloud();
  const access = { workersUrl: cloud.url, apiToken: cloud.token };
  const ctx = { ...createServerContext(defaultConfig()), getCloudConfig: () => ({ ...access }) };
  notify = createAppCaller(ctx).notify;
  const email = { configured: true, config: {}, secrets: {} };
  // Sending checks these connections first, so without this step it would be refused before any
  // request.
  await loadOrgConnections(async () => ({ upstream: "live", connections: { email } }));
});

const SEND = "POST /api/client-notifications/*/send";

it("sends an email once, even if several people press the button", async () => {
  const email = newClientEmail("a/1", { held: wait(300) });
  cloud.clientEmails.push(email);
  const send = () => notify.send({ id: "a/1", subject: "News" });
  expect(await Promise.all([send(), send()])).toEqual([
    { sent: 3, failed: 0 },
    { sent: 3, failed: 0 },
  ]);
  expect(email).toMatchObject({ sends: 1, subject: "News" });
  // The shared attempt has settled by now, so this call starts a new one. It doesn't find `a/1` in
  // the queue and stops before the POST, which is why the cloud still counts one request.
  await expect(send()).rejects.toMatchObject({ code: "CONFLICT" });
  expect(cloud.requestsTo(SEND)).toHaveLength(1);
  expect(await notify.queue()).toEqual([]);
  expect(await notify.queue({ status: "sent" })).toMatchObject([{ id: "a/1" }]);
});

it("distinguishes a missing response from a refusal", async () => {
  cloud.clientEmails.push(newClientEmail("a", { unreachable: 1 }));
  expect(await notify.send({ id: "a" })).toEqual({ sent: 2, failed: 1 });
  // The email has to be in the queue still after the partial failure above. Otherwise the next
  // calls would end in a conflict before they reach the send address.
  const answerAgain = cloud.replace(SEND, { drop: true });
  await expect(notify.send({ id: "a" })).rejects.toThrow(
    "There was no answer. The mail may have been sent. Check the list before you send it again.",
  );
  answerAgain();
  cloud.replace(SEND, { status: 400, json: { error: "The domain is not verified" } });
  await expect(notify.send({ id: "a" })).rejects.toThrow("The domain is not verified");
  forgetOrgConnections();
  await expect(notify.send({ id: "a" })).rejects.toThrow("Your organization hasn't set this up yet.");
});

it("queues an email for a new version, and removes it", async () => {
  const version = { clientSlug: "bakery", designName: "Home", toVersion: 3, fromVersion: 2 };
  await notify.composeForVersion({ ...version, newUrl: "https://new.example", oldUrl: null });
  const [email] = await notify.queue();
  expect(email).toMatchObject({ client_slug: "bakery", to_version: 3 });
  // The router rejects an empty id, so this line fails if nothing was queued.
  await notify.dismiss({ id: email?.id ?? "" });
  expect(await notify.queue()).toEqual([]);
});
