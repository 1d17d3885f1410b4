/*
 * Runs importProjectFeedback against a test site and a simulated team cloud, then compares the
 * cards on the board with the reviews that the cloud still offers. The cloud's handlers share two
 * variables, `rows` and `claimed`: a claim adds to the set, and consuming a review removes its
 * row. Tests change these variables to play another machine, or replace a route to make a request
 * fail. Where waiting matters, they move the clock and import again, so state kept between imports
 * is tested too. The last test checks the card's text directly, without a cloud.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { notesData } from "../../../../common/design-link.js";
import { QUOTE_RULE } from "../../../../common/reviews/prompt-text.js";
import type { CloudReply, Replacement, TeamCloud } from "../../../../test/bench/index.js";
import {
  type MaintenanceSite,
  openMaintenanceSite,
  slug,
} from "../../../boot/maintenance/maintenance.fixture.js";
import { changeMeta } from "../../../store/projects/project-metas.js";
import { changeShowcaseHistory } from "../../showcase/history.js";
import { withPublish } from "../../showcase/showcase.js";
import { buildFeedbackCard } from "./build-feedback-card.js";
import { importProjectFeedback } from "./import-project-feedback.js";

let site: MaintenanceSite;
let cloud: TeamCloud;
/** The reviews that the cloud still offers. */
let rows: Record<string, unknown>[];
/**
 * Ids whose claim was granted. Nothing removes an id during a test, so a card that appears after a
 * failed first attempt can't come from a second grant.
 */
let claimed: Set<string>;

/**
 * The id equals the `thread_id` of the file served below, which is how that file gets into the
 * card's prompt. The address has a query that the row's `page_url` lacks, so assertions can tell
 * the two apart.
 */
const annotation = {
  id: "t1",
  comment: "Bigger",
  pageUrl: "https://demo.test/home?a=1",
  location: { elementText: "Buy", x: 0, y: 0 },
};

beforeEach(async () => {
  site = await openMaintenanceSite();
  cloud = await site.joinCloud();
  claimed = new Set();
  rows = [
    {
      id: `f-${site.sandbox.root.slice(-6)}`,
      version: 3,
      reviewer_name: "Kim",
      page_url: "https://demo.test/home",
      annotations_json: JSON.stringify([annotation]),
      screenshot_url: "s.png",
    },
  ];
  // The handler reads `rows` when a request arrives, so a row that was consumed is missing from
  // the next list.
  cloud.handle("GET /api/review/site/feedback", () => ({ json: rows }));
  cloud.handle("GET /api/review-files", () => ({
    json: [{ id: "12345678-9", name: "a/b.png", thread_id: "t1" }],
  }));
  // Grants a claim once per id: the first request gets true, a repeated one false, even if it
  // comes from the same machine.
  cloud.handle("POST /api/review/site/feedback/*/claim", (_, id = ""): CloudReply => {
    const isFree = !claimed.has(id);
    claimed.add(id);
    return { json: { claimed: isFree } };
  });
  cloud.handle("POST /api/review/site/feedback/*/consume", (_, id) => {
    rows = rows.filter((row) => row.id !== id);
    return { json: {} };
  });
});

// Fakes nothing but Date, so real timers still drive requests and `vi.waitFor`. The clock stands
// still until a test sets it.
beforeEach(() => void vi.useFakeTimers({ toFake: ["Date"] }));
afterEach(() => void vi.useRealTimers());

/**
 * Without an argument, the signal comes from a new controller that nobody aborts. Pass a
 * controller to stop the import midway.
 */
async function importFeedback({ signal } = new AbortController()): Promise<void> {
  const project = (await site.ctx.registry.listWithSlugs()).find((one) => one.slug === slug);
  if (!project) throw new Error("The project is missing.");
  await importProjectFeedback({ ctx: site.ctx, project, signal });
}

/**
 * Asks for the board manager on every call, because one test evicts it.
 */
const cards = async () => (await site.ctx.getBoardManager(slug)).getCards();

describe("reviews of clients", () => {
  it("become cards that are linked to their design", async () => {
    const design = await site.addCard({
      ...{ previewVersion: 3, previewUrl: "https://demo.test/", previewTitle: "Shop", model: "opus" },
    });
    await importFeedback();
    const card = (await cards()).find(({ id }) => id !== design);
    expect(card).toMatchObject({
      title: "Kim submitted 1 change: Shop v3",
      columnId: "client-feedback",
      model: "opus",
      autoReview: false,
      dangerouslySkipPermissions: false,
    });
    // Skips the first three lines, which come before the review's own text. The file `a/b.png`
    // with the id `12345678-9` must be listed as `12345678-a_b.png`, without the slash that would
    // look like a folder.
    expect(card?.prompt.split("\n").slice(3)).toEqual([
      "Client review of Shop (v3).",
      "Reviewer: Kim",
      "Reviewed at: https://demo.test/home",
      "",
      `Annotated screenshot: ${cloud.url}/api/review-screenshot/s.png`,
      "",
      "1 change requests:",
      QUOTE_RULE,
      "",
      '1. [/home?a=1] on "Buy":',
      "   > Bigger",
      "   Files: review-files/12345678-a_b.png",
    ]);
    // The link holds the page of the review, not the page of the annotation with its `?a=1`.
    expect(notesData(card?.notes)).toEqual({
      feedbackId: expect.stringContaining("f-"),
      reviewThreadIds: ["t1"],
      designLink: { designCardId: design, version: 3, pageUrl: "https://demo.test/home" },
    });
    expect(rows).toEqual([]);
  });

  it.each([
    ["its own, at another host", "https://previews.test/bakery/v3/", "Pink", true],
    ["another client's of the same version", "https://demo.test/joes/v3/", "Bakery", false],
    ["that of another client with a similar name", "https://demo.test/bake/v3/", "Bakery", false],
  ])("are linked to their own design or to none: %s", async (_, previewUrl, title, isLinked) => {
    // No card has the id "deleted", so the design must be found by version and address. For the
    // page `/bakery/v3/menu.html`, `/bakery/v3/` matches even at another host, but `/bake/v3/`
    // must not, although "bake" is how "bakery" begins.
    Object.assign(rows[0] ?? {}, {
      ...{ design_card_id: "deleted", page_url: "https://demo.test/bakery/v3/menu.html" },
    });
    const design = await site.addCard({ previewVersion: 3, previewTitle: "Pink", previewUrl });
    await importFeedback();
    const card = (await cards()).find(({ id }) => id !== design);
    expect(card?.title).toBe(`Kim submitted 1 change: ${title} v3`);
    expect(notesData(card?.notes).designLink).toEqual(
      isLinked ? expect.objectContaining({ designCardId: design }) : undefined,
    );
    // If the pages are missing, the agent must be told not to invent them.
    const mayInvent = !card?.prompt.endsWith("has none of these pages, build nothing and say so.");
    expect(mayInvent).toBe(isLinked);
  });

  describe("on a board that isn't shared", () => {
    const shown = { url: "https://demo.test/bakery/v3/", version: 3, cardId: "deleted" };
    // Version, address and card id all fit the review, so the author alone decides whether the
    // design counts as published here.
    const listed = (author: string) =>
      changeShowcaseHistory((history) =>
        withPublish(history, {
          ...{ ...shown, author, projectSlug: "bakery", projectName: "Bakery", type: "dna" },
          publishedAt: new Date().toISOString(),
        }),
      );

    it.each<[string, () => Promise<unknown>, number[]]>([
      ["are left for a day to the machine that has the design", async () => undefined, [0, 0, 1]],
      ["are taken at once where it was published", () => listed("Me"), [1, 1, 1]],
      ["don't count as published here when a colleague did it", () => listed("Bob"), [0, 0, 1]],
    ])("%s", async (_, prepare, expected) => {
      // Without this mark the board counts as not shared, which turns on the check of who
      // published the design. The manager is evicted afterwards, so that none from before the
      // change stays in use.
      await changeMeta(slug, (meta) => void delete meta.cloudSynced);
      await site.ctx.evictBoardManager(slug);
      site.ctx.config.showcase = { enabled: true, pagesProject: "", title: "", crossMachineSync: true };
      cloud.handle("GET /api/whoami", () => ({ json: { id: 1, name: "Me" } }));
      Object.assign(rows[0] ?? {}, { design_card_id: "deleted", page_url: shown.url });
      await prepare();
      const counts: number[] = [];
      // The steps add up: the imports run at 0, 23 and 25 hours. A review left to another machine
      // must therefore still wait at 23 hours and have its card at 25.
      for (const hours of [0, 23, 2]) {
        vi.setSystemTime(Date.now() + hours * 3_600_000);
        await importFeedback();
        counts.push((await cards()).length);
      }
      expect(counts).toEqual(expected);
    });
  });

  it.each(["POST /api/projects/*/cards", "PUT /api/projects/*/cards/*"] as const)(
    "become one card, even if %s fails after the claim",
    async (route) => {
      const restore = cloud.replace(route, { status: 422, json: { error: "Full" } });
      await importFeedback();
      restore();
      // The failed card keeps the review from being consumed, so it is offered again. Its claim is
      // already spent, so the next import has to remember the grant.
      expect(rows).toHaveLength(1);
      await importFeedback();
      // One `true` means exactly one card, and that it has notes, which tie it to its review.
      expect((await cards()).map(({ notes }) => Boolean(notes))).toEqual([true]);
      expect(rows).toEqual([]);
    },
  );

  it.each(["POST /api/review/*/feedback/*/claim", "POST /api/projects/*/cards"] as const)(
    "become one card, even if the server is killed right after %s",
    async (route) => {
      // The cloud carries out the request but never answers, as if the server had died while
      // waiting. The import therefore isn't awaited, and the later ones stand for the restarted
      // server.
      cloud.replace(route, { isDone: true, silent: true, times: 1 });
      void importFeedback();
      await vi.waitFor(() => expect(cloud.requestsTo(route)).toHaveLength(1));
      for (const minute of [0, 1]) {
        vi.setSystemTime(Date.now() + minute * 60_000);
        await importFeedback();
      }
      expect((await cards()).map(({ notes }) => Boolean(notes))).toEqual([true]);
      expect(rows).toEqual([]);
    },
  );

  it("become cards, even if the server starts to stop right after the claim", async () => {
    const stop = new AbortController();
    // Aborts while the claim is being answered. The signal is checked before claiming and before
    // consuming but not in between, so the card is still created.
    cloud.handle("POST /api/review/site/feedback/*/claim", () => {
      stop.abort();
      return { json: { claimed: true } };
    });
    await importFeedback(stop);
    expect(await cards()).toHaveLength(1);
  });

  it("are left to the machine that has claimed them, and removed from the list once they have a card", async () => {
    const [row] = rows;
    claimed.add(String(row?.id));
    await importFeedback();
    expect([await cards(), rows]).toEqual([[], [row]]);
    // The id in the notes shows that the review has its card. The import then skips the claim,
    // which would be refused, and consumes the row.
    await site.addCard({ notes: `{"feedbackId": "${row?.id}"}\n\nSeen.` });
    await importFeedback();
    expect([(await cards()).length, rows]).toEqual([1, []]);
  });

  it.each<[string, Replacement & { isDone?: boolean }]>([
    ["never arrived", { status: 503 }],
    ["was granted, and its answer lost", { status: 504, isDone: true }],
    ["was answered by a network's sign-in page", { text: "<html>Sign in</html>", isDone: true }],
  ])("become one card if the claim %s", async (_, reply) => {
    // Spoils the first claim only. With `isDone` the cloud has recorded the claim, so repeating it
    // gets false, and the import must work out that the grant was its own.
    cloud.replace("POST /api/review/site/feedback/*/claim", { ...reply, times: 1 });
    for (const minute of [0, 1, 3]) {
      vi.setSystemTime(Date.now() + minute * 60_000);
      await importFeedback();
    }
    expect([(await cards()).length, rows]).toEqual([1, []]);
  });

  it("are taken over from a machine that claimed them and created no card", async () => {
    claimed.add(String(rows[0]?.id));
    const counts: number[] = [];
    // The imports run at 0, 14 and 21 minutes. The cloud keeps refusing the claim, so the card at
    // 21 minutes comes from waiting, not from a new grant.
    for (const minute of [0, 14, 7]) {
      vi.setSystemTime(Date.now() + minute * 60_000);
      await importFeedback();
      counts.push((await cards()).length);
    }
    expect(counts).toEqual([0, 0, 1]);
  });

  // The status is the same, so the reason decides: the first means that the review is gone, the
  // second that the cloud doesn't know the claim route.
  it.each([
    ["Feedback not found", 0],
    ["Not found", 1],
  ])('whose claim is answered with 404 and "%s" become %s cards', async (error, count) => {
    cloud.replace("POST /api/review/site/feedback/*/claim", { status: 404, json: { error } });
    await importFeedback();
    expect(await cards()).toHaveLength(count);
  });
});

it("says where a change is wanted", () => {
  // Replaces the whole location, so "Buy" is gone and the selector or the position has to describe
  // the place: 0.256 becomes 26% and 1 becomes 100%.
  const at = (location: object) => ({ ...annotation, location: { x: 0.256, y: 1, ...location } });
  const { title, body } = buildFeedbackCard({
    designTitle: "Shop",
    version: 2,
    reviewerName: "Kim",
    pageUrl: "/",
    annotations: [at({ selector: ".a" }), { ...at({}), pageUrl: "https://demo.test" }],
    screenshotUrl: null,
  });
  expect([title, ...body.split("\n").slice(-4)]).toEqual([
    "Kim submitted 2 changes: Shop v2",
    "1. [/home?a=1] on `.a`:",
    "   > Bigger",
    "2. [/] near (26%, 100%):",
    "   > Bigger",
  ]);
});
