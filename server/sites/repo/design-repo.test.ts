/*
 * Checks how the shared clone and its remote behave when a colleague pushes in between, a push is
 * refused, a process was interrupted, or GitHub can't be used. Many tests first run an empty
 * `withDesignRepo` task, which creates the clone, then write files or push as the colleague, and
 * compare both sides after the next call. That order matters: a file written before the clone
 * exists lies in a plain folder, which the first call moves aside.
 */
import { utimes, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { join } from "node:path";
import { describe, expect, it } from "vitest";
import { answerTool, git } from "../../../test/bench/index.js";
import { openSharedRepo, REPO } from "./design-repo.fixture.js";
import { commitStudioChanges, type DesignRepo, repairDesignRepo, withDesignRepo } from "./design-repo.js";

/**
 * Edits to the first and the last line are far enough apart for git to merge them. Two different
 * edits to the same line conflict.
 */
const LINES = "one\ntwo\nthree\nfour\nfive\n";

/**
 * Writes inside the task, so after the clone was updated. Resolves to the result of the commit,
 * but not before the push that follows the task.
 */
const publish = (write: (path: string, text: string) => Promise<void>, path: string, text: string) =>
  withDesignRepo(async (repo: DesignRepo) => {
    await write(path, text);
    return repo.commit([path], `publish ${path}`);
  });

describe("withDesignRepo", () => {
  it("clones the repository, and adds the first design to an empty one", async () => {
    const shared = await openSharedRepo(null);
    expect(await publish(shared.write, "clients/a/b/x.txt", "x")).toBe(true);
    expect(await shared.subjects()).toEqual(["publish clients/a/b/x.txt"]);
    // The same text again leaves nothing to commit, so the result is false and the history doesn't
    // grow.
    expect(await publish(shared.write, "clients/a/b/x.txt", "x")).toBe(false);
    expect(await shared.subjects()).toHaveLength(1);
  });

  it("keeps uncommitted edits while colleagues push", async () => {
    const shared = await openSharedRepo({ "a.html": LINES, "b.html": LINES, "gone.html": LINES });
    await withDesignRepo(async () => undefined);
    // Stays uncommitted. The colleague changes the last line of the same file, so the update has
    // to merge both.
    await shared.write("a.html", LINES.replace("one", "1"));
    await shared.write("new.html", "new");
    await shared.colleague.push({ "a.html": LINES.replace("five", "5"), "c/d.html": "d", "gone.html": null });
    expect(await publish(shared.write, "e.html", "e")).toBe(true);
    expect(await shared.read("a.html")).toBe("1\ntwo\nthree\nfour\n5\n");
    expect(await shared.read("c/d.html")).toBe("d");
    expect(await shared.read("gone.html")).toBeNull();
    expect(await shared.read("new.html")).toBe("new");
    // The blank first column means that the edit is not staged, so the update hasn't left it in
    // the index. The new file is still untracked.
    expect(await git(shared.dir, "status", "--porcelain")).toBe(" M a.html\n?? new.html");
    // The commit holds just the path that was passed, and none of the open edits.
    expect(await git(shared.origin, "show", "--format=%an", "--name-only", "main")).toBe("Plenara\n\ne.html");
  });

  it("takes the team's version if an uncommitted edit can't be merged, and stashes the edit", async () => {
    const shared = await openSharedRepo({ "a.html": LINES });
    await withDesignRepo(async () => undefined);
    // Both sides now change line one, which can't be merged. The edit has to be found in the stash
    // afterwards, and the clone has to be left without changes.
    await shared.write("a.html", LINES.replace("one", "mine"));
    await shared.colleague.push({ "a.html": LINES.replace("one", "theirs") });
    await withDesignRepo(async () => undefined);
    expect(await shared.read("a.html")).toContain("theirs");
    expect(await git(shared.dir, "stash", "show", "-p", "stash@{0}")).toContain("+mine");
    expect(await git(shared.dir, "status", "--porcelain")).toBe("");
  });
});

describe("commitStudioChanges", () => {
  it("commits before it updates, so that a colleague's change to the same lines can't replace the edit unnoticed", async () => {
    const shared = await openSharedRepo({ "a.html": LINES, "b.html": LINES });
    await withDesignRepo(async () => undefined);
    await shared.write("a.html", LINES.replace("one", "mine"));
    await shared.write("b.html", LINES.replace("one", "mine"));
    await shared.colleague.push({
      "a.html": LINES.replace("one", "theirs"),
      "b.html": LINES.replace("five", "theirs"),
    });
    // Both calls are made before the first is awaited. The second joins the queue while the clone
    // is still being opened, so one round commits both edits and pushes them together.
    const [first, second] = [
      commitStudioChanges(["a.html"], "edit a"),
      commitStudioChanges(["b.html"], "größer\n\nb"),
    ];
    // The edit to a.html conflicts with the colleague's, so its commit is dropped and its id
    // becomes null, which rejects this call alone. The edit to b.html touches another line and
    // still gets through in the same push.
    await expect(first).rejects.toMatchObject({ code: "behind" });
    expect(await second).toBe(true);
    // The message must arrive whole, including the umlaut, the blank line and the body.
    expect(await git(shared.origin, "log", "-1", "--format=%an: %B", "main")).toBe("Plenara: größer\n\nb\n");
    expect(await shared.published("a.html")).toContain("theirs");
    expect(await shared.published("b.html")).toBe("mine\ntwo\nthree\nfour\ntheirs");
    expect(await shared.read("a.html")).toContain("theirs");
    // One path has no changes left and the other has never existed. Neither may cause an error.
    expect(await commitStudioChanges(["b.html", "none.html"], "nothing")).toBe(false);
  });

  it("pushes several waiting edits at once", async () => {
    const shared = await openSharedRepo();
    await withDesignRepo(async () => undefined);
    const pages = ["1", "2", "3", "4"].map((name) => `${name}.html`);
    for (const page of pages) await shared.write(page, page);
    // All four calls are made in the same turn, so their edits are waiting by the time the clone
    // is open.
    expect(await Promise.all(pages.map((page) => commitStudioChanges([page], `edit ${page}`)))).toEqual(
      pages.map(() => true),
    );
    // Four edits, each with its own commit, on top of the colleague's first one.
    expect(await shared.subjects()).toHaveLength(5);
    // The reflog gets a line whenever the remote-tracking branch moves. Separate pushes for the
    // four edits would leave several lines.
    expect((await git(shared.dir, "reflog", "refs/remotes/origin/main")).split("\n")).toHaveLength(1);
  });
});

describe("pushing", () => {
  it("tries again if colleagues are faster, and keeps the commit when it gives up", async () => {
    const shared = await openSharedRepo();
    await withDesignRepo(async () => undefined);
    // Six refusals must be survived by trying again. With 99, the call below has to give up at
    // some point.
    shared.github.refusePushes(REPO, 6);
    expect(await publish(shared.write, "a.html", "a")).toBe(true);
    shared.github.refusePushes(REPO, 99);
    await expect(publish(shared.write, "b.html", "b")).rejects.toMatchObject({ code: "git-failed" });
    // Refusals are still in force here, so this push is allowed to fail.
    await shared.colleague.push({ "c.html": "c" }).catch(() => undefined);
    shared.github.refusePushes(REPO, 0);
    await shared.colleague.push({ "d.html": "d" });
    expect(await publish(shared.write, "e.html", "e")).toBe(true);
    // The call for b.html was rejected, but its commit stayed in the clone and went out with the
    // push for e.html. A rejected call therefore doesn't prove that the design will never be
    // published.
    expect(await Promise.all(["b.html", "d.html", "e.html"].map(shared.published))).toEqual(["b", "d", "e"]);
  });

  it("drops what the remote declines, reports why, and publishes the next design", async () => {
    const shared = await openSharedRepo();
    await withDesignRepo(async () => undefined);
    // The film has 2,000 characters and so exceeds the limit. Unlike a lost race, trying again
    // can't help, and a commit kept in the clone would block each later push.
    shared.github.declineFilesAbove(REPO, 1_000);
    await expect(publish(shared.write, "film.mp4", "x".repeat(2_000))).rejects.toMatchObject({
      code: "git-failed",
      message: "Commit/push failed: error: GH001: Large files detected.",
    });
    // Dropping the commit must not delete the file from disk.
    expect(await shared.read("film.mp4")).toHaveLength(2_000);
    expect(await publish(shared.write, "a.html", "a")).toBe(true);
    expect(await shared.subjects()).toEqual(["publish a.html", "From a colleague"]);
  });

  it("ignores the settings that users have for their own repositories", async () => {
    const shared = await openSharedRepo();
    const ignored = join(shared.sandbox.home, "ignored");
    // Both patterns match d/dist/a.pdf, so the design would lose this file if the user's ignore
    // list counted.
    await writeFile(ignored, "dist/\n*.pdf\n");
    // These are set before the first call, so they are in force while cloning too. Signing would
    // fail because the signing program is `false`, and a clone would name its remote "upstream"
    // although the code works with "origin".
    for (const [key = "", value = ""] of [
      ["commit.gpgSign", "true"],
      ["gpg.program", "false"],
      ["clone.defaultRemoteName", "upstream"],
      ["core.excludesFile", ignored],
      ["core.hooksPath", join(shared.sandbox.home, "none")],
    ])
      await git(shared.sandbox.home, "config", "--global", key, value);
    const done = await withDesignRepo(async (repo) => {
      await shared.write("d/dist/a.pdf", "a");
      await shared.write("other.html", "open");
      // Already staged when the task commits "d". A plain commit of the whole index would publish
      // this file as well.
      await git(repo.dir, "add", "other.html");
      return repo.commit(["d"], "publish d");
    });
    expect(done).toBe(true);
    await shared.colleague.push({ "b.html": "b" });
    // One more update, to see that the open file also survives a colleague's push.
    await withDesignRepo(async () => undefined);
    expect(await shared.published("d/dist/a.pdf")).toBe("a");
    expect(await shared.published("other.html")).toBeNull();
    expect(await shared.read("other.html")).toBe("open");
  });
});

describe("repairDesignRepo", () => {
  it("ends an interrupted rebase, and keeps uncommitted edits", async () => {
    const shared = await openSharedRepo({ "a.html": LINES, "b.html": LINES, "c.html": "c" });
    await withDesignRepo(async () => undefined);
    await shared.write("a.html", LINES.replace("one", "mine"));
    // A commit that was never pushed. The colleague changes the same line, so the pull below stops
    // halfway through its rebase.
    await git(shared.dir, "commit", "--quiet", "-am", "Mine");
    await shared.colleague.push({ "a.html": LINES.replace("one", "theirs"), "c.html": "theirs" });
    await expect(git(shared.dir, "pull", "--rebase")).rejects.toThrow("could not apply");
    // An edit made while the rebase is still open. Ending the rebase must not reset it.
    await shared.write("b.html", "open");
    const lock = join(shared.dir, ".git", "index.lock");
    await writeFile(lock, "");
    // Dated 1970, the lock is older than any sensible limit and counts as abandoned. A fresh one
    // could belong to a running git.
    await utimes(lock, new Date(0), new Date(0));

    await repairDesignRepo();
    // The branch is checked out again instead of a detached commit. c.html isn't listed, although
    // the rebase had already put the colleague's version there.
    expect(await git(shared.dir, "status", "--porcelain", "--branch")).toMatch(
      /^## main\.\.\..*\n M b\.html$/,
    );
    // The repair doesn't update the clone, so the unpushed commit is still in place. The conflict
    // is settled in the next call, where the colleague's version wins.
    expect(await shared.read("a.html")).toContain("mine");
    expect(await publish(shared.write, "d.html", "d")).toBe(true);
    expect(await shared.published("a.html")).toContain("theirs");
    expect(await shared.read("b.html")).toBe("open");
  });

  it("moves a folder aside that isn't a clone, and completes an interrupted clone", async () => {
    const shared = await openSharedRepo({ "a.html": "a" });
    // Creates the folder without a .git entry, so it doesn't count as a clone.
    await shared.write("found.txt", "somebody's");
    await withDesignRepo(async () => undefined);
    expect(await shared.read("a.html")).toBe("a");
    expect(await shared.read("../dna-git.before/found.txt")).toBe("somebody's");

    // Imitates a clone that was stopped early: .git exists, but there are no branches and the
    // index is empty. As .git is there, the code doesn't clone again and has to complete this one.
    await git(shared.dir, "update-ref", "-d", "refs/remotes/origin/main");
    await git(shared.dir, "update-ref", "-d", "refs/heads/main");
    await git(shared.dir, "rm", "--quiet", "-r", "--cached", ".");
    expect(await publish(shared.write, "b.html", "b")).toBe(true);
    // The new commit sits on top of the remote's history. It didn't start a history of its own.
    expect(await shared.subjects()).toEqual(["publish b.html", "From a colleague"]);
  });
});

describe("access to GitHub", () => {
  // Each row holds the expected error code, a part of the message, and the answers that gh gives
  // instead of its real ones. The last row stands for failures without a code of their own: what
  // gh printed is passed on in the message.
  it.each([
    ["no-gh", "is not installed", [{ tool: "gh", args: ["--version"], exit: 127 }]],
    ["no-auth", "Not signed in to GitHub", [{ tool: "gh", args: ["auth", "status"], exit: 1 }]],
    [
      "no-access",
      "was not found on GitHub for your account",
      [
        {
          tool: "gh",
          args: ["repo", "clone"],
          exit: 1,
          stderr: "GraphQL: Could not resolve to a Repository with the name 'acme/designs'.",
        },
      ],
    ],
    [
      "git-failed",
      "Clone failed: the line is down",
      [{ tool: "gh", args: ["repo", "clone"], exit: 1, stderr: "the line is down" }],
    ],
  ] as const)("reports %s", async (code, message, answers) => {
    const shared = await openSharedRepo();
    answerTool(shared.sandbox, ...answers);
    await expect(withDesignRepo(async () => undefined)).rejects.toMatchObject({
      code,
      message: expect.stringContaining(message),
    });
    // A failed clone must leave no .git behind, because the next call would take it for a finished
    // clone.
    expect(await shared.read(".git/config")).toBeNull();
  });

  it("uses the login of gh for git", async () => {
    const shared = await openSharedRepo();
    await withDesignRepo(async () => undefined);
    const sent: (string | undefined)[] = [];
    const server = createServer((request, response) => {
      sent.push(request.headers.authorization);
      // Git first asks without a login. The 401 makes it look for credentials and ask again, and
      // the 404 then ends the pull, so the server needs no real repository.
      const status = request.headers.authorization ? 404 : 401;
      response.writeHead(status, { "www-authenticate": "Basic" }).end();
    });
    await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
    const address = server.address();
    const port = typeof address === "object" ? address?.port : 0;
    // Changed after cloning, so that it is the pull that contacts this server.
    await git(shared.dir, "remote", "set-url", "origin", `http://127.0.0.1:${port}/acme/designs`);
    await expect(withDesignRepo(async () => undefined)).rejects.toThrow("Pull failed: ");
    server.close();
    expect(sent).toContain(`Basic ${Buffer.from("pat:gh-token").toString("base64")}`);
  });
});
