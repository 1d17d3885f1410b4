/*
 * Runs every call in the table below against every kind of cloud trouble, and expects each to
 * reject with a readable sentence within its time limit. All tests share one cloud and one caller.
 * Each test replaces the cloud's replies, starts the call, moves a fake clock past the limit if
 * the cloud stays silent, and then puts the replies back. A new call that depends on the cloud is
 * covered as soon as it is in the table.
 */
import { afterEach, beforeAll, describe, expect, it, vi } from "vitest";
import type { Replacement, TeamCloud } from "../../test/bench/index.js";
import { CLOUD_LONG_LIMIT_MS, CLOUD_SILENCE_LIMIT_MS } from "../store/cloud/ask-cloud.js";
import { createAppCaller } from "./app-router.js";
import { openCloudSite } from "./project/cloud/cloud-site.fixture.js";

let cloud: TeamCloud;
let app: ReturnType<typeof createAppCaller>;
beforeAll(async () => {
  const site = await openCloudSite();
  cloud = site.cloud;
  app = createAppCaller(site.ctx);
  await site.ctx.registry.add("", "Shop");
  // Makes this a shared board, so that reading it and moving its cards need the cloud. The card's
  // removal uses another slug, because for a shared board it is refused before the cloud is asked.
  await site.ctx.registry.updateMeta("shop", { cloudSynced: true });
});
// Runs after a failed test too, so a fake clock never reaches the next one.
afterEach(() => void vi.useRealTimers());

const slug = "shop";
const card = { slug, cardId: "abc12" };
const template = { name: "QA", prompt: "Test it", group: null, options: null };

/** Everything that a user does or reads on the page and that only the team cloud can do. */
const CALLS: Record<string, () => Promise<unknown>> = {
  "a comment": () => app.board.addComment({ ...card, body: "Hi" }),
  "a deleted comment": () => app.board.deleteComment({ ...card, commentId: 1 }),
  "the comments": () => app.board.listComments(card),
  "all comments": () => app.board.allComments(),
  "a card's history": () => app.board.cardActivity(card),
  "a card's search": () => app.board.findCardById({ query: "abc12" }),
  "a card's removal": () => app.board.removeFromVoxbury({ ...card, slug: "local" }),
  "a board": () => app.board.getCards({ slug }),
  "a card's move": () => app.board.moveCard({ ...card, toColumnId: "review" }),
  "the review password": () => app.review.setPassword({ slug, password: "sesame" }),
  "the team's projects": () => app.project.cloudProjects(),
  "the team's open cards": () => app.project.cloudGlobalInbox(),
  "the team's members": () => app.project.cloudMembers(),
  "who the user is": () => app.project.cloudWhoami(),
  "the note of an organization's pages": () => app.project.cloudPageNote(),
  "a project's memory files": () => app.project.brainSyncStatus({ slug }),
  "the active sessions": () => app.project.activeSessions(),
  "a repository's address": () => app.project.setSharedRepoUrl({ slug, repoUrl: "https://git.test/a/b.git" }),
  "a project's removal": () => app.project.removeProjectFromVoxbury({ slug }),
  "the organization's connections": () => app.connections.read(),
  "the docs corpus": () => app.docs.listLibraries(),
  "team templates": () => app.teamTemplates.list(),
  "a team template": () => app.teamTemplates.create(template),
  "shared Focus templates": () => app.focus.sharedTemplates.list(),
  "clients' e-mails": () => app.notify.queue(),
  "a dismissed e-mail": () => app.notify.dismiss({ id: "m1" }),
  "the brand": () => app.brand.org(),
  "a client's brand": () => app.brand.get({ clientSlug: "acme" }),
  "a saved brand": () => app.brand.upsert({ clientSlug: "acme", name: "Acme" }),
  "the usage": () => app.usage.overview(),
  "its settings": () => app.usage.updateSettings({ planSeats: 2 }),
  "a new member": () => app.adminUsers.create({ name: "Ann" }),
  "a scope": () => app.sow.get({ slug }),
  "a card's scope": () => app.sow.cardScope(card),
  "a link to a scope": () => app.sow.unlink({ slug, linkId: "l1" }),
  "the team's memory": () => app.memory.list({ slug }),
  "a pinned memory": () => app.memory.pin({ slug, id: "m1" }),
  "an archived memory": () => app.memory.archive({ id: "m1" }),
  "the brain's log": () => app.brainLog.entry({ id: "e1" }),
  "an erased entry": () => app.brainLog.erase({ id: "e1", confirm: "erase" }),
  "suggestions' costs": () => app.insights.recordSpend({ provider: "a", period: "2026-01", amountUsd: 1 }),
  "the sites": () => app.sites.list(),
  "a site's runs": () => app.deploy.runs({ siteId: "7" }),
  "the chips": () => app.capabilities.library({ family: "marketing" }),
  "offered chips": () => app.capabilities.shareRequests(),
  "the parts of the app": () => app.capabilities.features(),
  "a switched chip": () => app.capabilities.setEnabled({ id: "a", enabled: false }),
};
/** Requests for which we wait longer, because the cloud needs more time. */
const IS_LONG = new Set(["an archived memory", "an erased entry"]);

/**
 * The silent replies never finish, so only the time limit can end those calls. In the third case
 * an answer has begun, which shows that the limit also holds while the body is read. The sign-in
 * page has a status of success, so the content must be checked as well.
 */
const TROUBLES: [string, Replacement, { isSilent?: boolean }][] = [
  ["a refusal", { status: 403, json: { error: "Admins only" } }, {}],
  ["silence", { silent: true }, { isSilent: true }],
  ["silence in the middle of the answer", { json: [{ id: "a" }], stalls: true }, { isSilent: true }],
  ["a sign-in page with status 200", { text: "<html>Sign in to Airport Wi-Fi</html>" }, {}],
];

describe.each(TROUBLES)("after %s", (_, reply, { isSilent = false }) => {
  it.each(Object.entries(CALLS))("%s ends with an error message, and in time", async (name, call) => {
    const restore = cloud.replace("* /**", reply);
    const before = cloud.requests.length;
    // Has to come before the call, so that its time limit is set on the fake clock. Only these two
    // functions are replaced; the rest of the timers stay real.
    if (isSilent) vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    let sentence: string | undefined;
    // Both handlers are attached at once, so a rejection during the waiting below is already
    // handled. The second one doesn't catch the failure thrown by the first, so a call that
    // succeeds makes the test fail when it is awaited.
    const asking = call().then(
      (answer) => expect.fail(`${name} passed for done: ${JSON.stringify(answer)}`),
      (error: Error) => {
        sentence = error.message;
      },
    );
    if (isSilent) {
      // Waits for the request to arrive. If the clock moved before the limit's timer was set, that
      // timer would still be waiting afterwards.
      await vi.waitUntil(() => cloud.requests.length > before, { timeout: 10_000, interval: 5 });
      // Moves the clock by the limit and no further. A call that waits longer doesn't settle, and
      // the test runs into its own timeout.
      await vi.advanceTimersByTimeAsync(IS_LONG.has(name) ? CLOUD_LONG_LIMIT_MS : CLOUD_SILENCE_LIMIT_MS);
    }
    await asking;
    restore();
    // The message must start with a capital letter and hold no braces or angle brackets. "Admins
    // only" passes, while raw JSON or a piece of the HTML page doesn't, nor does a missing
    // message.
    expect(sentence).toMatch(/^[A-Z][^{}<>]+$/);
  });
});
