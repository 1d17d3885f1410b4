/*
 * Calls the integration procedures through the app's own caller, mostly while no outside account
 * is connected. Two tables separate the calls that then give an empty answer from those that must
 * fail with a message saying what to connect. The remaining tests cover settings and checks that
 * work without an account: task sources, pictures of an emailed card and Drive folder addresses.
 * Every test starts with a new sandbox and context, so projects and cards made in one are not
 * there in the next.
 */
import { beforeEach, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { openSandbox, type Sandbox } from "../../test/bench/index.js";
import { createAppCaller } from "../api/app-router.js";
import type { OpenedContext } from "../boot/create-server-context.js";
import { createServerContext } from "../boot/create-server-context.js";
import { parseDriveFolderId } from "./drive/drive-procedures.js";

type Caller = ReturnType<typeof createAppCaller>;
/**
 * Takes the caller as a parameter because the tables below are built while the tests are being
 * collected, when `beforeEach` has not yet assigned `app`.
 */
type Call = (app: Caller) => Promise<unknown>;

let sandbox: Sandbox;
let ctx: OpenedContext;
let app: Caller;
beforeEach(() => {
  // The sandbox comes first, so that the context is created inside it.
  sandbox = openSandbox({ apply: true });
  ctx = createServerContext(defaultConfig());
  app = createAppCaller(ctx);
});

const slug = "shop";
/**
 * The type must be a picture: `drive.image` refuses "application/pdf" before it looks at the
 * sign-in, and would then never give the Google message expected below.
 */
const file = { id: "f", name: "Logo", mimeType: "image/png" };
const time = { hours: 1, minutes: 0, description: "Work", date: "2024-03-05" };
/**
 * The fields agree with each other: 09:00 to 10:00 is 3600 seconds. The call therefore gets as far
 * as the missing connection.
 */
const entry = {
  issueKey: "SHOP-1",
  startedAt: "2024-03-05T09:00:00Z",
  endedAt: "2024-03-05T10:00:00Z",
  durationSeconds: 3600,
  description: "Work",
  tagIds: [1],
  entryId: "e",
};

describe("with nothing connected", () => {
  const nowhere = { destination: null, auto: false };

  // Each row holds the procedure's name for the test title, the call and its exact answer. These
  // calls must resolve, not reject, when nothing is connected. Some answers carry the reason in an
  // `error` or `errors` field instead.
  it.each<[string, Call, unknown]>([
    ["teamwork.isConfigured", (app) => app.teamwork.isConfigured(), { configured: false, siteUrl: "" }],
    ["teamwork.getMe", (app) => app.teamwork.getMe(), null],
    ["teamwork.getTaskAssignees", (app) => app.teamwork.getTaskAssignees({ taskId: 1 }), null],
    [
      "marrowby.projectLink",
      (app) => app.marrowby.projectLink({ slug }),
      {
        connected: false,
        shared: false,
        enabled: false,
        projectKey: null,
        projectName: null,
        statusMap: null,
        defaultStatusMap: {
          columns: {
            backlog: "Planned",
            "in-progress": "In Progress",
            review: "Under Review",
            done: "Done",
            trash: null,
          },
          newCard: "To Do",
          paused: "Planned",
        },
      },
    ],
    ["marrowby.ticketSyncNotices", (app) => app.marrowby.ticketSyncNotices({ slug }), {}],
    [
      "marrowby.dismissTicketSyncNotice",
      (app) => app.marrowby.dismissTicketSyncNotice({ slug, cardId: "1" }),
      { ok: true },
    ],
    [
      "time.cardDestinations",
      (app) => app.time.cardDestinations({ slug }),
      {
        withTicket: nowhere,
        withoutTicket: nowhere,
        autoLog: false,
        configUnreadable: false,
        marrowbyUnknown: null,
      },
    ],
    ["inbox.unreadCount", (app) => app.inbox.unreadCount(), null],
    ["integrations.detectRemote", (app) => app.integrations.detectRemote({ slug }), null],
    [
      "gmail.fetchThreadBody",
      (app) => app.gmail.fetchThreadBody({ messageId: "m" }),
      { from: "", subject: "", body: "", error: "Could not read the email." },
    ],
    [
      "gmail.labelImported",
      (app) => app.gmail.labelImported({ threadIds: ["t"] }),
      {
        labelId: null,
        labeled: 0,
        errors: ['Could not resolve the "Plenara/Imported" label: Gmail is not connected.'],
      },
    ],
  ])("%s returns an empty answer", async (_, call, answer) => {
    expect(await call(app)).toEqual(answer);
  });

  // The missing account is reported inside a normal result, next to the profile folder and an
  // empty list of downloads, so a caller has to look at `errors` and can't rely on a rejection.
  it("gmail.downloadAttachments reports that no account is connected", async () => {
    const thread = { slug, threadId: "t", gmailUrl: "https://mail.test/t" };
    expect(await app.gmail.downloadAttachments(thread)).toEqual({
      loginRequired: false,
      profileDir: `${sandbox.dataDir}/chrome-gmail-profile`,
      downloadedPaths: [],
      errors: ["Gmail is not connected."],
    });
    // A thread ID of ".." is bad input, so here the call itself rejects. The missing connection,
    // by contrast, only fills `errors`.
    const outside = app.gmail.downloadAttachments({ ...thread, threadId: ".." });
    await expect(outside).rejects.toMatchObject({ code: "BAD_REQUEST" });
  });

  const teamwork = "Teamwork not configured";
  const marrowby = "Marrowby is not connected. Connect it in Settings → Connections → Integrations.";
  const google = "Google is not connected. Connect Gmail in Settings → Connections → Integrations.";
  // The provider appears exactly as it is passed in, so "gitlab" gives "The gitlab integration is
  // turned off."
  const turnedOff = (provider: string) =>
    `The ${provider} integration is turned off. Enable it in Settings → Connections → Integrations.`;

  // The third entry is the full message, compared for equality. Changing the wording in one
  // service therefore breaks all of its rows.
  it.each<[string, Call, string]>([
    ["teamwork.searchTickets", (app) => app.teamwork.searchTickets({ query: "a" }), teamwork],
    ["teamwork.getTicketDetail", (app) => app.teamwork.getTicketDetail({ ticketId: 1 }), teamwork],
    ["teamwork.listProjects", (app) => app.teamwork.listProjects(), teamwork],
    ["teamwork.listTasklists", (app) => app.teamwork.listTasklists({ projectId: 1 }), teamwork],
    ["teamwork.listTasksInTasklist", (app) => app.teamwork.listTasksInTasklist({ tasklistId: 1 }), teamwork],
    ["teamwork.ensureInboxTasklist", (app) => app.teamwork.ensureInboxTasklist({ projectId: 1 }), teamwork],
    ["teamwork.listProjectStages", (app) => app.teamwork.listProjectStages({ projectId: 1 }), teamwork],
    ["teamwork.listProjectUsers", (app) => app.teamwork.listProjectUsers({ projectId: 1 }), teamwork],
    ["teamwork.listUsers", (app) => app.teamwork.listUsers(), teamwork],
    ["teamwork.createTask", (app) => app.teamwork.createTask({ tasklistId: 1, title: "T" }), teamwork],
    ["teamwork.logTime", (app) => app.teamwork.logTime({ ...time, slug, cardId: "card" }), teamwork],
    ["teamwork.postTaskComment", (app) => app.teamwork.postTaskComment({ ticketId: 1, body: "B" }), teamwork],
    ["marrowby.searchProjects", (app) => app.marrowby.searchProjects({}), marrowby],
    ["marrowby.projectStatuses", (app) => app.marrowby.projectStatuses({ projectKey: "SHOP" }), marrowby],
    ["marrowby.issues", (app) => app.marrowby.issues({ projectKey: "SHOP" }), marrowby],
    ["marrowby.createIssue", (app) => app.marrowby.createIssue({ projectKey: "A", summary: "S" }), marrowby],
    ["marrowby.tags", (app) => app.marrowby.tags(), marrowby],
    ["marrowby.logTimeEntry", (app) => app.marrowby.logTimeEntry(entry), marrowby],
    [
      "marrowby.addIssueComment",
      (app) => app.marrowby.addIssueComment({ issueKey: "A-1", body: "B" }),
      marrowby,
    ],
    ["drive.listFolder", (app) => app.drive.listFolder({ url: "0123456789" }), google],
    ["drive.image", (app) => app.drive.image(file), google],
    ["drive.toUpload", (app) => app.drive.toUpload(file), google],
    [
      "integrations.listRepos",
      (app) => app.integrations.listRepos({ provider: "gitlab" }),
      turnedOff("gitlab"),
    ],
    [
      "integrations.listIssues",
      (app) => app.integrations.listIssues({ slug, provider: "github" }),
      turnedOff("github"),
    ],
    [
      "integrations.getTask",
      (app) => app.integrations.getTask({ slug, provider: "github", id: "1" }),
      turnedOff("github"),
    ],
    [
      "integrations.prepareLinkedTask",
      (app) => app.integrations.prepareLinkedTask({ slug, provider: "github", id: "1" }),
      turnedOff("github"),
    ],
    [
      "integrations.importTasks",
      (app) => app.integrations.importTasks({ slug, provider: "teamwork", ids: ["1"] }),
      turnedOff("teamwork"),
    ],
  ])("%s says what is missing", async (_, call, message) => {
    // One code for all rows lets a client tell "not set up" from a request that was wrong or a
    // service that failed.
    await expect(call(app)).rejects.toMatchObject({ code: "PRECONDITION_FAILED", message });
  });

  it("gmail.fetchUnread asks the user to sign in", async () => {
    // Differs from the table above: reading mail without an account is `UNAUTHORIZED`, not
    // `PRECONDITION_FAILED`.
    await expect(app.gmail.fetchUnread({})).rejects.toMatchObject({
      code: "UNAUTHORIZED",
      message: "Gmail is not connected.",
    });
  });
});

describe("integrations.setTaskSources", () => {
  it("sets one source, removes it with null and leaves the other alone", async () => {
    // The project is addressed by its ID first and by its slug "shop" afterwards. Both must lead
    // to the same project.
    const { id } = await ctx.registry.add("", "Shop");
    await app.integrations.setTaskSources({ slug: id, githubRepo: "acme/shop", gitlabProject: "acme/web" });
    // `gitlabProject` is left out here, which means "keep it", whereas null means "remove it".
    // Treating the two alike would lose "acme/web".
    const project = await app.integrations.setTaskSources({ slug, githubRepo: null });
    expect(project).toMatchObject({ id, gitlabProject: "acme/web" });
    // The property itself must be gone from the record, not be stored as null.
    expect(await ctx.registry.get(slug)).not.toHaveProperty("githubRepo");
    // The slug of the unknown project has to appear in the error's message.
    await expect(app.integrations.setTaskSources({ slug: "none", githubRepo: "a/b" })).rejects.toThrow(
      "none",
    );
  });
});

describe("inbox.attachImagesToCard", () => {
  // Has no `sourceEmail`, so a card made from it counts as typed by hand. The second card below
  // adds one.
  const newCard = {
    title: "T",
    prompt: "P",
    columnId: "backlog",
    isolation: "worktree",
    baseRef: "",
  } as const;
  const sourceEmail = { messageId: "m", threadId: "t", from: "a", subject: "s", gmailUrl: "u" };

  it("explains why there are no pictures", async () => {
    await ctx.registry.add("", "Shop");
    const board = await ctx.getBoardManager(slug);
    const typed = await board.createCard(newCard);
    const mailed = await board.createCard({ ...newCard, sourceEmail });
    // The three attempts get one step further each time: no such card, a card without an email,
    // and a card with an email but no Gmail account. The order matters, since Gmail is missing in
    // all three cases and must only be named in the last.
    const attach = (cardId: string) => app.inbox.attachImagesToCard({ slug, cardId });
    await expect(attach("none")).rejects.toMatchObject({ code: "NOT_FOUND", message: "Card not found" });
    await expect(attach(typed.id)).rejects.toThrow("That card did not come from an email.");
    await expect(attach(mailed.id)).rejects.toThrow("Gmail is not connected.");
  });
});

describe("parseDriveFolderId", () => {
  const folder = "https://drive.google.com/drive/folders/1a_B-2";

  // Besides a folder's address, a bare ID is accepted if it is long enough: "0123456789" with ten
  // characters passes, "012345678" with nine does not. Spaces around the address, a query and the
  // "/u/1" part make no difference. A file's address, plain http or a host that merely starts with
  // Google's name gives null.
  it.each<[string, string | null]>([
    [folder, "1a_B-2"],
    [`  ${folder}?usp=sharing `, "1a_B-2"],
    ["https://drive.google.com/drive/u/1/folders/1a_B-2", "1a_B-2"],
    ["0123456789", "0123456789"],
    ["012345678", null],
    ["https://drive.google.com/file/d/1a_B-2/view", null],
    ["http://drive.google.com/drive/folders/1a_B-2", null],
    ["https://drive.google.com.example/drive/folders/1a_B-2", null],
  ])("reads %s as %s", (text, id) => {
    expect(parseDriveFolderId(text)).toBe(id);
  });

  // Google is not connected in these tests, so getting the message about the address or the file
  // type proves that the input was checked first. Otherwise both calls would say that Google is
  // missing.
  it("is called before the sign-in is checked", async () => {
    // "folder" is neither an address nor long enough to pass as a bare ID.
    await expect(app.drive.listFolder({ url: "folder" })).rejects.toThrow(
      "That is not a Drive folder address.",
    );
    await expect(app.drive.image({ ...file, mimeType: "application/pdf" })).rejects.toThrow("not a picture");
  });
});
