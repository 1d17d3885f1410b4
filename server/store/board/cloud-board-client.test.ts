/*
 * Checks the board client over real requests against a test cloud that keeps its projects in
 * memory, where a test can inspect or change them directly. One cloud serves the whole run, and
 * `openBoard` gives a test its own project, client, request log and way to replace answers. Tests
 * call the client, let the cloud fail, stay silent or be overwritten by "another machine", then
 * compare the result with the cloud's cards or with the requests it received. Many of them count
 * requests, because sending a change twice or giving up on a read too early would not show in the
 * returned value.
 */
import { writeFile } from "node:fs/promises";
import { beforeAll, describe, expect, it, vi } from "vitest";
import { withAddedNotes } from "../../../common/note-additions.js";
import type { Replacement } from "../../../test/bench/cloud-http.js";
import { openTeamCloud, type TeamCloud } from "../../../test/bench/team-cloud.js";
import { getConfigPath } from "../paths.js";
import { initMintedTokens } from "../tokens/minted-tokens.js";
import { CloudBoardClient } from "./cloud-board-client.js";
import { cardInput } from "./project.fixture.js";

let cloud: TeamCloud;
beforeAll(async () => {
  cloud = await openTeamCloud();
});

let count = 0;
/** The limit is long because a busy machine may answer slowly. Only tests with a silent cloud shorten it. */
function openBoard(silenceLimitMs = 10_000) {
  // The counter gives each board its own slug. `requests` and `replace` select by slug, so tests
  // that share the cloud neither count each other's requests nor get each other's replaced
  // answers.
  const slug = `site-${++count}`;
  const project = cloud.addProject(slug);
  // Retries start from 1 ms instead of the client's default of 400 ms, so cases with five attempts
  // stay quick.
  const times = { silenceLimitMs, retryBaseMs: 1 };
  // The address ends in two extra slashes, although `requests` only counts paths that start with
  // `/api/projects/`. So the tests also cover a configured address with trailing slashes.
  const store = new CloudBoardClient(slug, `${cloud.url}//`, cloud.token, times);
  const requests = () => cloud.requests.filter(({ path }) => path.startsWith(`/api/projects/${slug}/`));
  const replace = (reply: Replacement) => cloud.replace(`* /api/projects/${slug}/**`, reply);
  return { slug, project, store, requests, replace };
}

/**
 * Adds the word only if it is missing. The client may run a change again on a card that already
 * has it, and plain appending would then add the word twice.
 */
const withWord = (text: string, word: string) => (text.includes(word) ? text : `${text} ${word}`);

describe("CloudBoardClient", () => {
  it("writes a text again if another machine has overwritten it right after", async () => {
    const { store } = openBoard();
    const { id } = await store.createCard(cardInput("One", { prompt: "a" }));
    // Bind the real method before the spy replaces it. Otherwise the mock would call itself
    // instead of writing to the cloud.
    const update = store.updateCard.bind(store);
    // The first write stores "a and mine", then a second one replaces it with "theirs" before the
    // client sees the result. The client finds its text missing and runs the change again on
    // "theirs", this time through the real method.
    vi.spyOn(store, "updateCard").mockImplementationOnce(async (...change) => {
      await update(...change);
      return update(id, { prompt: "theirs" });
    });
    const changed = await store.changeTexts(id, async ({ prompt }) => ({ prompt: `${prompt} and mine` }));
    expect(changed.prompt).toBe("theirs and mine");
  });

  it("restores its latest texts if another machine overwrites them with older ones", async () => {
    const { store, project } = openBoard();
    const { id } = await store.createCard(cardInput("One", { prompt: "a" }));
    await store.changeTexts(id, async ({ prompt }) => ({ prompt: withWord(prompt, "mine") }));
    await store.changeTexts(id, async ({ prompt }) => ({ prompt: withWord(prompt, "more") }));
    await store.changeNotes(id, (notes) => `${notes}Done`);
    // Changes the stored card directly, so the client gets no answer that would tell it. Only its
    // later check can notice the loss. It must repeat the changes in their order: "theirs",
    // "theirs mine", "theirs mine more".
    Object.assign(project.cards[0] ?? {}, { prompt: "theirs", notes: "" });
    await expect
      .poll(() => project.cards[0], { timeout: 5_000 })
      .toMatchObject({ prompt: "theirs mine more", notes: "Done" });
  });

  it("doesn't add a text again that another machine has already merged with its own", async () => {
    const { store, project } = openBoard();
    const { id } = await store.createCard(cardInput("One"));
    // Imitates a user who keeps typing: `text` is what the field holds now, and `began` is what it
    // held at the last save.
    const type = (text: string, began: string) =>
      store.changeTexts(id, async ({ notes = "" }) => ({ notes: withAddedNotes(text, began, notes) }));
    const update = store.updateCard.bind(store);
    // The colleague's version already contains the line "Mi". The client must accept it as it is,
    // because another attempt could add the line a second time.
    vi.spyOn(store, "updateCard").mockImplementationOnce(async (...change) => {
      await update(...change);
      return update(id, { notes: "Theirs\n\nMi" });
    });
    expect((await type("Mi", "")).notes).toBe("Theirs\n\nMi");
    await type("Mine", "Mi");
    Object.assign(project.cards[0] ?? {}, { notes: "Theirs\n\nMine" });
    // This call first checks whether the earlier changes are still there. It must not make them again.
    expect((await store.changeNotes(id, (notes) => notes)).notes).toBe("Theirs\n\nMine");
  });

  // The number is how many requests one read or one PUT should cause, including the first. Silence
  // counts once, since each further attempt would wait for the whole limit again.
  it.each<[string, Replacement, number]>([
    ["an overloaded cloud", { status: 503, json: { error: "Busy" } }, 5],
    ["a reason in the message of a 500", { status: 500, json: { error: "D1 is overloaded" } }, 5],
    ["a dropped connection", { drop: true }, 5],
    ["a failure", { status: 500, json: { error: "Broken" } }, 1],
    [
      "a refusal whose address holds a known word",
      { status: 404, json: { error: "x", path: "/timeout" } },
      1,
    ],
    ["silence", { silent: true }, 1],
    ["a sign-in page", { text: "<html>Sign in</html>" }, 1],
  ])("retries reads and changes after %s only if that can help", async (_, reply, times) => {
    // Passing undefined selects the default of 10 seconds. Only the silent case has to wait until
    // the limit runs out, so it gets 200 ms.
    const { store, requests, replace } = openBoard("silent" in reply ? 200 : undefined);
    const restore = replace(reply);
    await expect(store.getColumns()).rejects.toThrow();
    await expect(store.moveCard("aaaaa", "done")).rejects.toThrow();
    expect(requests()).toHaveLength(2 * times);
    // Adding a dependency is a POST, which is sent once whatever the failure, because the cloud
    // may already have carried it out.
    await expect(store.addDependency("aaaaa", "bbbbb")).rejects.toThrow();
    expect(requests()).toHaveLength(2 * times + 1);
    await expect(store.deleteCard("aaaaa")).rejects.toThrow();
    // Counts only DELETE requests, because after an unclear failure the client also reads the card
    // to see whether it is gone.
    expect(requests().filter(({ method }) => method === "DELETE")).toHaveLength(1);
    restore();
    expect(await store.getColumns()).toHaveLength(4);
  });

  it("succeeds after a temporary failure", async () => {
    const { store, replace } = openBoard();
    replace({ status: 429, json: {}, times: 2 });
    expect(await store.getColumns()).toHaveLength(4);
  });

  it.each<[string, Replacement]>([
    ["a page", { text: "<html>Sign in</html>" }],
    ["no text", { text: "" }],
    ["an object", { json: { success: true } }],
  ])("never mistakes %s for an empty board", async (_, reply) => {
    const { store, replace } = openBoard();
    replace(reply);
    // `emptyTrash` belongs here because it first reads the list of cards. If it took a bad answer
    // for an empty list, it would report success without deleting anything.
    for (const read of [store.getColumns(), store.getCards(), store.getDependencies(), store.emptyTrash()]) {
      await expect(read).rejects.toThrow("The team cloud's answer could not be read.");
    }
  });

  it("distinguishes a missing card from a missing project and an unreadable answer", async () => {
    const { store, project, replace } = openBoard();
    expect(await store.getCard("aaaaa")).toBeNull();
    replace({ text: "<html>Sign in</html>", times: 1 });
    await expect(store.getCard("aaaaa")).rejects.toThrow("could not be read");
    // An empty object is valid JSON but yields a card without an id, which must count as
    // unreadable and not as missing.
    replace({ json: {}, times: 1 });
    await expect(store.getCard("aaaaa")).rejects.toThrow("could not be read");
    // A missing project also answers with 404, so the status alone can't decide. Only the reason
    // "Card not found" may become null.
    cloud.projects.delete(project.slug);
    await expect(store.getCard("aaaaa")).rejects.toMatchObject({
      message: "Cloud: Project not found",
      status: 404,
      reason: "Project not found",
    });
  });

  it.each<[string, Replacement]>([
    ["silence", { silent: true }],
    ["an answer of something in between", { status: 504 }],
    ["a sign-in page", { text: "<html>Sign in</html>" }],
  ])("creates one card and deletes it even if %s replaces the answers", async (_, reply) => {
    const { store, project } = openBoard(300);
    for (const route of ["POST /api/projects/*/cards", "DELETE /api/projects/*/cards/*"] as const) {
      // The cloud carries out the request, but its answer is replaced once. The client has to read
      // the card to learn what happened: finding it confirms the creation, and not finding it
      // confirms the deletion.
      cloud.replace(route, { ...reply, times: 1, isDone: true });
    }
    const { id } = await store.createCard(cardInput("One"));
    expect(project.cards.map((card) => card.id)).toEqual([id]);
    await store.deleteCard(id);
    expect(project.cards).toEqual([]);
  });

  it("chooses another id if an unknown card already has the first one", async () => {
    const { store, project } = openBoard();
    let taken = "";
    cloud.handle(`POST /api/projects/${project.slug}/cards`, ({ body }) => {
      // Only the first request is handled here. It puts a stranger's card under the requested id
      // and reports a conflict. Returning undefined afterwards leaves the second attempt, with a
      // new id, to the cloud's normal handling.
      if (taken) return undefined;
      taken = String(Object(body).id);
      project.cards.push({ id: taken, title: "Theirs", prompt: "" });
      return { status: 500, json: { error: "UNIQUE constraint failed: cards.id" } };
    });
    const { id } = await store.createCard(cardInput("One"));
    expect(project.cards.map((card) => [card.id, card.title])).toEqual([
      [taken, "Theirs"],
      [id, "One"],
    ]);
  });

  it("removes the dependencies of deleted cards even if others could not be deleted", async () => {
    const { slug, store, project } = openBoard();
    project.cards.push(...["aaaaa", "bbbbb", "ccccc"].map((id) => ({ id, column_id: "trash" })));
    await store.addDependency("aaaaa", "ccccc");
    await store.addDependency("bbbbb", "ccccc");
    cloud.replace(`DELETE /api/projects/${slug}/cards/bbbbb`, { status: 500, json: { error: "Broken" } });
    cloud.replace(`DELETE /api/projects/${slug}/cards/ccccc`, { status: 500, json: { error: "Broken" } });
    await expect(store.emptyTrash()).rejects.toThrow("Broken");
    // Only "aaaaa" was deleted, so only its dependency goes. The one from "bbbbb" to "ccccc"
    // stays, because both cards still exist.
    expect(await store.getDependencies()).toEqual([{ from: "bbbbb", to: "ccccc" }]);
  });

  it("treats an empty answer to a change as success", async () => {
    const { store, replace } = openBoard();
    replace({ text: "" });
    await store.moveCard("aaaaa", "done");
    await store.removeDependency("aaaaa", "bbbbb");
    // Without an id in the answer, the client returns the card it built, under the id it drew
    // itself.
    expect(await store.createCard(cardInput("One"))).toMatchObject({ title: "One" });
  });

  it("creates a complete card or none, and changes each of its fields", async () => {
    const { slug, store, project } = openBoard();
    // The cloud takes `notes` and `siteId` only for a card that it already has, so creating this
    // card needs a POST and then a PUT.
    const input = cardInput("One", { notes: "Note", siteId: "7", dangerouslySkipPermissions: true });
    const card = await store.createCard(input);
    expect(await store.getCard(card.id)).toMatchObject(input);
    const changes = { dangerouslySkipPermissions: false, assignee: "kim", notes: "" };
    expect(await store.updateCard(card.id, changes)).toMatchObject(changes);

    cloud.replace(`PUT /api/projects/${slug}/cards/*`, { status: 400, json: { error: "Too long" } });
    await expect(store.createCard(input)).rejects.toThrow("Too long");
    // The POST of the second card succeeded and its PUT was refused, so the client deleted it
    // again. Only the first card is left.
    expect(project.cards.map(({ id }) => id)).toEqual([card.id]);
  });

  it("keeps a card that an earlier request created if the rest of its fields is refused", async () => {
    const { slug, store, project } = openBoard();
    const input = cardInput("One", { notes: "Note" });
    const { id } = await store.createCard(input, "press-1");
    cloud.replace(`PUT /api/projects/${slug}/cards/*`, { status: 400, json: { error: "Too long" } });
    // The same key leads to the first card instead of a new one. As an agent may already work on
    // it, the refused PUT must not delete it, unlike in the previous test.
    await expect(store.createCard(input, "press-1")).rejects.toThrow("Too long");
    expect(project.cards.map((card) => card.id)).toEqual([id]);
  });

  it("never lets an id change the address of a request", async () => {
    const { store, requests, slug } = openBoard();
    // Parts such as ".." or "a/b" would lead to another address, and an empty id would address the
    // whole list. They must be refused before anything is sent.
    for (const id of ["..", ".", "", "a/b", "a\\b", "a\n"]) {
      await expect(store.deleteCard(id)).rejects.toMatchObject({ code: "BAD_REQUEST" });
      await expect(store.removeDependency("a", id)).rejects.toMatchObject({ code: "BAD_REQUEST" });
    }
    expect(requests()).toEqual([]);
    await expect(store.deleteCard("a?b#c %2e")).rejects.toThrow("Card not found");
    // Other special characters are allowed but encoded. The percent sign becomes "%25", so "%2e"
    // can't turn into a dot on the way.
    expect(requests()[0]?.path).toBe(`/api/projects/${slug}/cards/a%3Fb%23c%20%252e`);
    expect(() => new CloudBoardClient("..", cloud.url, cloud.token)).toThrow("Invalid");
  });

  it("uses the newer token that this machine stores once the old one is refused", async () => {
    const { slug, store, requests } = openBoard();
    const items = {
      available: () => false,
      read: async () => "",
      write: async () => {},
      remove: async () => {},
    };
    const setToken = (apiToken: string) =>
      writeFile(
        getConfigPath(),
        JSON.stringify({ cloud: { enabled: true, workersUrl: cloud.url, apiToken } }),
      );
    await setToken("old");
    await initMintedTokens({ items, configPath: getConfigPath(), log: () => {} });
    // The newer token is stored only after the start, while the client below still begins with
    // "old".
    await setToken(cloud.token);
    const signedIn = new CloudBoardClient(slug, cloud.url, "old");
    await signedIn.addDependency("aaaaa", "bbbbb");
    expect(await signedIn.getDependencies()).toEqual(await store.getDependencies());
    // The refused POST is sent again with the stored token, and the client keeps that token for
    // its next read. The last request comes from `store`.
    expect(requests().map(({ token }) => token)).toEqual(["old", cloud.token, cloud.token, cloud.token]);
  });

  it("reads rows with missing fields and with lists stored as text", async () => {
    const { store, project } = openBoard();
    project.cards.push(
      { id: "aaaaa", title: "One" },
      {
        id: "bbbbb",
        title: "Two",
        column_id: "in-progress",
        yolo: 1,
        auto_complete: 0,
        skills: '["dna"]',
        tags: ["a"],
        tools: "nonsense",
        primary_assignee_user_id: 12,
        repo_base_refs: '{"api":"dev","web":1}',
        dna_sync_failure: '{"code":"c","reason":"r","at":"t"}',
        source_email: '{"messageId":"m"}',
        linked_task: '{"provider":"elsewhere"}',
        in_progress_since: "2025-01-01T00:00:00.000Z",
      },
    );
    // A missing `skills` becomes an empty list, while a missing `tools` or `autoComplete` stays
    // undefined. Values of the wrong kind are dropped without failing the row: `web` is a number,
    // so only `api` remains, and an incomplete email or an unknown provider becomes undefined.
    expect(await store.getCards()).toEqual([
      expect.objectContaining({
        id: "aaaaa",
        prompt: "",
        columnId: "backlog",
        isolation: "worktree",
        baseRef: "main",
        effort: "high",
        autoComplete: undefined,
        skills: [],
        tools: undefined,
        inProgressSince: null,
        totalTimeMs: 0,
      }),
      expect.objectContaining({
        columnId: "in-progress",
        dangerouslySkipPermissions: true,
        autoComplete: false,
        skills: ["dna"],
        tags: ["a"],
        tools: [],
        primaryAssigneeUserId: 12,
        repoBaseRefs: { api: "dev" },
        dnaSyncFailure: { code: "c", reason: "r", at: "t" },
        sourceEmail: undefined,
        linkedTask: undefined,
        inProgressSince: Date.UTC(2025, 0, 1),
      }),
    ]);
  });
});
