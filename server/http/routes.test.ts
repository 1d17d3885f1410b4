/*
 * Sends real requests to the server's HTTP routes and compares status, headers and body, and for
 * uploads also what ends up on disk. One server and one repository, registered as the project
 * "Site", are opened once and shared by the groups. Cards, sessions and files therefore outlive
 * the test that made them, and a test that moves the repository has to put it back. Tests of the
 * team cloud open a second server with a context of its own.
 */
import { mkdir, readdir, readFile, rename, rmdir, symlink, writeFile } from "node:fs/promises";
import { request } from "node:http";
import { dirname, join } from "node:path";
import { beforeAll, describe, expect, it } from "vitest";
import { defaultConfig } from "../../common/records/default-config.js";
import { MAX_UPLOAD_BYTES } from "../../common/upload-limit.js";
import { fileSandbox, makeRepo, openTeamCloud } from "../../test/bench/index.js";
import { contextFor, type OpenServer, openHttpServer } from "../../test/flows/http-server.fixture.js";
import { getCardAssetsDir, getDesignUploadsDir, getFocusAssetsDir } from "../store/paths.js";
import { changeMeta } from "../store/projects/project-metas.js";

let server: OpenServer;
let repo: string;
let projectId: string;
beforeAll(async () => {
  server = await openHttpServer();
  repo = await makeRepo({ files: { "a.txt": "a" } });
  // The tests name this project by its slug "site" or by this id, because the card routes accept
  // both.
  projectId = (await server.ctx.registry.add(repo, "Site")).id;
});

/**
 * Returns the body parsed if it is declared as JSON, otherwise as text. Comparing with a string
 * such as "Not found" therefore also proves that the answer wasn't sent as JSON.
 */
async function answerTo(path: string, init?: RequestInit): Promise<[number, unknown]> {
  const answer = await fetch(server.url + path, init);
  const text = await answer.text();
  const isJson = answer.headers.get("content-type") === "application/json";
  return [answer.status, isJson ? JSON.parse(text) : text];
}

async function put(path: string, text: string): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, text);
}

const post = (body: BodyInit) => ({ method: "POST", body });

describe("cards from scripts", () => {
  const create = (body: unknown) => answerTo("/api/create-task", post(JSON.stringify(body)));

  it("creates a card and lists it", async () => {
    // This has 210 characters, so the full prompt in the store can be told from the list, which
    // shows the first 100.
    const prompt = "Do it. ".repeat(30);
    const answer = await create({ project: "site", title: "Fix", prompt });
    const [card] = await (await server.ctx.getBoardManager("site")).getCards();
    // The request named neither isolation nor branch, so these are the defaults for cards from
    // scripts.
    expect(card).toMatchObject({ prompt, isolation: "worktree", baseRef: "main" });
    expect(answer).toEqual([200, { ok: true, cardId: card?.id, title: "Fix" }]);
    // Without a prompt, the title takes its place, as the list below shows. Without a column, as
    // for the first card, it is "backlog".
    await create({ project: projectId, title: "Later", column: "review" });
    expect(await answerTo(`/api/tasks?project=${projectId}`)).toEqual([
      200,
      [
        { id: card?.id, title: "Fix", column: "backlog", prompt: prompt.slice(0, 100) },
        { id: expect.any(String), title: "Later", column: "review", prompt: "Later" },
      ],
    ]);
  });

  // A string must match the whole message, a pattern only the part that matters. `null` is valid
  // JSON, so it gets past parsing and has to be refused separately.
  it.each([
    ["no title", { project: "site" }, 400, "project and title are required"],
    ["no object", null, 400, "project and title are required"],
    ["an unknown column", { project: "site", title: "x", column: "nowhere" }, 500, /no column "nowhere"/],
    ["an unknown project", { project: "shop", title: "x" }, 500, /^No project "shop" on this machine/],
  ])("refuses %s", async (_, body, status, error) => {
    expect(await create(body)).toEqual([
      status,
      { error: typeof error === "string" ? error : expect.stringMatching(error) },
    ]);
  });
});

describe("uploads", () => {
  // The folder may not exist before the first upload, which counts as empty.
  const designUploads = () => readdir(getDesignUploadsDir()).catch(() => []);

  it("stores a file for a card's agent, for a project and for a design", async () => {
    const workspace = await makeRepo({ files: { "b.txt": "b" } });
    await (await server.ctx.getSessionManager("site")).create("abc123", workspace);
    // A card's file goes to the folder of its session, a project's file to the repository itself.
    for (const [query, folder] of [
      ["taskId=abc123", workspace],
      ["slug=site", repo],
    ]) {
      const [status, stored] = await answerTo(
        `/api/upload-image?${query}&filename=My%20Photo!.PNG`,
        post("png"),
      );
      // "My Photo!.PNG" becomes "My-Photo.png": the space turns into a hyphen, the exclamation
      // mark is dropped and the extension is in lower case. The digits in front are added by the
      // server.
      expect([status, stored]).toEqual([
        200,
        {
          absolutePath: expect.stringContaining(`${folder}/.claude-uploads/`),
          relativePath: expect.stringMatching(/^\.claude-uploads\/\d+-My-Photo\.png$/),
        },
      ]);
    }
    const [status, design] = await answerTo("/api/upload-design?filename=Old%20site.HTML", post("<p>"));
    expect([status, design]).toEqual([200, expect.objectContaining({ filename: "Old-site.html" })]);
    // Each design gets a folder named after its upload id. The first entry is the right one only
    // because no earlier test has stored a design.
    const [uploadId = ""] = await designUploads();
    expect(design).toMatchObject({ uploadId });
    expect(await readFile(join(getDesignUploadsDir(), uploadId, "Old-site.html"), "utf8")).toBe("<p>");
  });

  it("writes nothing into a project's folder if its disk isn't connected", async () => {
    // This session works directly in the repository, so both targets below lead to the folder that
    // disappears.
    await (await server.ctx.getSessionManager("site")).create("d1ec7", repo);
    await changeMeta("site", (meta) => {
      meta.repositoryAt = repo;
    });
    const upload = (target: string) => answerTo(`/api/upload-image?${target}&filename=a.png`, post("png"));
    // The message has to start with the folder's path and end with the advice to attach the file
    // again. Only the reason in between differs.
    const refused = (start: string) => [
      409,
      { error: expect.stringMatching(`^${repo} ${start}.*, then attach the file again\\.$`) },
    ];
    // Moving the repository away stands for a disconnected disk. Each round then starts without
    // the folder, tries it empty and removes it again for the next target.
    await rename(repo, `${repo}-away`);
    for (const target of ["slug=site", "taskId=d1ec7"]) {
      expect(await upload(target)).toEqual(refused("does not exist"));
      // The folder of a disconnected disk often still exists, but is empty.
      await mkdir(repo);
      expect(await upload(target)).toEqual(refused("is empty"));
      await rmdir(repo);
    }
    await rename(`${repo}-away`, repo);
  });

  // A missing target gives 400, an unknown one 404 and a blocked file type 415. Designs work the
  // other way round: only listed extensions are accepted, so any other name gives 400.
  it.each([
    ["image?filename=a.png", 400, /^filename plus one of \(taskId, slug, focus, blueprint\)/],
    ["image?filename=a.png&slug=shop", 404, /^No project found for slug "shop"$/],
    ["image?filename=a.png&taskId=none", 404, /^No active session found for taskId "none"$/],
    ["image?filename=a.png&focus=../x", 404, /^No focus session found for "..\/x"$/],
    ["image?filename=a.png&blueprint=12", 404, /^No blueprint found for "12"$/],
    ["image?filename=a.sh&slug=site", 415, /^Blocked file type: \.sh\./],
    ["design?filename=a.exe", 400, /^filename query param ending in one of \.zip, .*\.yaml is required$/],
  ])("refuses %s", async (path, status, error) => {
    const answer = await answerTo(`/api/upload-${path}`, post("bytes"));
    expect(answer).toEqual([status, { error: expect.stringMatching(error) }]);
  });

  // With a declared length, the message can name the size, twice 50 MB. A chunked upload declares
  // none, so the message only says that the file is too large.
  it.each([
    ["told beforehand", true, "a.zip has 100 MB, 50 MB is the most."],
    ["found out on the way", false, "a.zip is too large, 50 MB is the most."],
  ])("explains why a file of twice the limit is refused, with its size %s", async (_, isTold, error) => {
    const before = await designUploads();
    const size = 2 * MAX_UPLOAD_BYTES;
    // Uses Node's own request function, because the test has to choose between a declared length
    // and a chunked body.
    const answer = await new Promise((resolve, reject) => {
      const upload = request(`${server.url}/api/upload-design?filename=a.zip`, {
        method: "POST",
        headers: isTold ? { "content-length": size } : { "transfer-encoding": "chunked" },
      });
      // An error rejects the test, so the server must not cut the connection while the client is
      // still sending. The reason has to arrive as a normal response.
      upload.on("error", reject).on("response", async (response) => {
        const chunks = await response.toArray();
        resolve([response.statusCode, JSON.parse(Buffer.concat(chunks).toString())]);
      });
      upload.end(Buffer.alloc(size));
    });
    expect(answer).toEqual([413, { error }]);
    // Compares with the list from before the upload, since earlier tests may have left designs
    // there.
    expect(await designUploads()).toEqual(before);
  });
});

describe("files that we didn't write", () => {
  beforeAll(async () => {
    const card = getCardAssetsDir("site", "abc123");
    const focus = getFocusAssetsDir("12-ab");
    await put(join(card, "shot.png"), "png");
    await put(join(card, "drawing.svg"), "<svg/>");
    await put(join(focus, "notes.txt"), "notes");
    await put(join(fileSandbox().dataDir, "secret.txt"), "secret");
    // Both folders get a link with a harmless name that leads to a file outside of them. The
    // requests for `link.png` below must not follow it.
    for (const folder of [card, focus]) {
      await symlink(join(fileSandbox().dataDir, "secret.txt"), join(folder, "link.png"));
    }
  });

  // The second row shows that a folder in the name is dropped, because `x/drawing.svg` finds the
  // file directly in the card's folder. An SVG can contain scripts, so it isn't sent as an image.
  it.each([
    ["card-asset?slug=site&cardId=abc123&name=shot.png", "image/png", "png"],
    ["card-asset?slug=site&cardId=abc123&name=x/drawing.svg", "application/octet-stream", "<svg/>"],
    ["focus-asset?sessionId=12-ab&name=notes.txt", "application/octet-stream", "notes"],
  ])("serves %s without letting it run scripts", async (path, type, text) => {
    const answer = await fetch(`${server.url}/api/${path}`);
    expect(Object.fromEntries(answer.headers)).toMatchObject({
      "content-type": type,
      "x-content-type-options": "nosniff",
      "content-security-policy": "sandbox",
    });
    expect(await answer.text()).toBe(text);
  });

  // Some rows try to leave the folder by `..` or by a link. "12-AB" differs from the existing
  // session only in case, so it must fail even where the file system ignores case.
  it.each([
    "card-asset?slug=site&cardId=..&name=board.json",
    "card-asset?slug=site&cardId=abc123&name=link.png",
    "card-asset?slug=site&cardId=abc123&name=",
    "card-asset?slug=site&cardId=abc123&name=..",
    "focus-asset?sessionId=12-ab&name=link.png",
    "focus-asset?sessionId=12-AB&name=notes.txt",
    "review-file?id=../../x",
    "focus-image?session=12&path=a.png",
    "email-inline-image?messageId=1&attachmentId=2&mimeType=image/png",
  ])("finds nothing at %s", async (path) => {
    // Every row gets the same answer, which doesn't tell whether the id was malformed or the file
    // is absent.
    expect(await answerTo(`/api/${path}`)).toEqual([404, "Not found"]);
  });

  it("shows on the sign-in page what went wrong", async () => {
    const answer = await fetch(`${server.url}/oauth/google/callback?state=x&code=y`);
    expect(answer.headers.get("content-type")).toBe("text/html; charset=utf-8");
    expect(await answer.text()).toContain("Unknown or expired state. Click Connect Gmail again.");
  });
});

describe("a file from a client's comment", () => {
  const id = "01234567-89ab-cdef-0123-456789abcdef";

  it("comes from the team cloud, with its name and type", async () => {
    const cloud = await openTeamCloud();
    const ctx = {
      ...contextFor(defaultConfig()),
      getCloudConfig: () => ({ workersUrl: `${cloud.url}/`, apiToken: cloud.token }),
    };
    // Needs its own server, because the shared one has no team cloud. The last test of this group
    // relies on that.
    const { url } = await openHttpServer({ ctx });
    const headers = { "content-type": "image/svg+xml", "content-disposition": 'inline; filename="a.svg"' };
    cloud.replace(`GET /api/review-files/${id}`, { text: "<svg/>", headers, times: 1 });
    const answer = await fetch(`${url}/api/review-file?id=${id}`);
    // Unlike a card's own SVG, this one keeps its image type. The sandbox policy keeps scripts in
    // it from running.
    expect(Object.fromEntries(answer.headers)).toMatchObject({
      ...headers,
      "content-security-policy": "sandbox",
      "cache-control": "private, no-store",
    });
    expect(await answer.text()).toBe("<svg/>");
    // A file that the cloud doesn't have stays a 404. A failure of the cloud becomes 502, so it
    // can be told from an error of this server.
    for (const [status, expected] of [
      [404, 404],
      [500, 502],
    ]) {
      cloud.replace(`GET /api/review-files/${id}`, { status, times: 1 });
      expect((await fetch(`${url}/api/review-file?id=${id}`)).status).toBe(expected);
    }
  });

  it("needs the team cloud", async () => {
    // The id is well-formed, so only the missing configuration is left to complain about. The
    // malformed id further up gets a 404 from the same server, so the id is checked first.
    expect(await answerTo(`/api/review-file?id=${id}`)).toEqual([503, "Cloud sync is not configured."]);
  });
});

describe("previews of designs", () => {
  // The folder that a preview address maps to: `abc123/shop/` shows `shop/index.html` below this
  // one.
  const design = () => join(fileSandbox().worktreeDir, "abc123", "output");
  beforeAll(async () => {
    await put(join(design(), "index.html"), "<h1>Design");
    await put(join(design(), "shop", "index.html"), "<h1>Shop");
    await symlink("/etc/passwd", join(design(), "passwd"));
  });

  it.each([
    ["abc123/", "<h1>Design"],
    ["abc123/shop/", "<h1>Shop"],
    ["abc123/shop/index.html?v=2", "<h1>Shop"],
  ])("shows %s on a separate origin with the same host name", async (path, text) => {
    // `fetch` follows the redirect from the main server, so `answer.url` is the address on the
    // preview server, including its secret part.
    const answer = await fetch(`http://localhost:${server.port}/dna-preview/${path}`);
    const { hostname, port } = new URL(answer.url);
    // The port must differ, since that makes it another origin. The host name must stay
    // "localhost" as requested, although the preview server listens on 127.0.0.1.
    expect([hostname, port === String(server.port), await answer.text()]).toEqual(["localhost", false, text]);
    expect(answer.headers.get("content-type")).toBe("text/html; charset=utf-8");
    const { origin } = new URL(answer.url);
    // The preview server knows no procedures, so a design can't call them on its own origin.
    expect((await fetch(`${origin}/trpc/trust.list`)).status).toBe(404);
  });

  it("keeps a design from reading those of other clients", async () => {
    await put(join(fileSandbox().worktreeDir, "def456", "output", "index.html"), "<h1>Other");
    const shown = await fetch(`${server.url}/dna-preview/abc123/`);
    // Keeps the secret part of the first design and changes only the card id. That part is derived
    // from the id, so it doesn't fit the other card.
    const other = await fetch(shown.url.replace("abc123", "def456"));
    // The second address leaves out the secret part altogether. Both give 404, although the other
    // design exists.
    expect([other.status, (await fetch(new URL("/dna-preview/def456/", shown.url))).status]).toEqual([
      404, 404,
    ]);
    // The main server must not redirect to the other design either. Otherwise a design could open another one in a tab
    // and read its address and content.
    const headers = {
      "sec-fetch-site": "same-site",
      "sec-fetch-mode": "navigate",
      "sec-fetch-dest": "document",
    };
    // These are the headers of a tab opened by a page on another port, which still counts as the
    // same site.
    expect((await fetch(`${server.url}/dna-preview/def456/`, { headers })).status).toBe(403);
  });

  // The first path has a broken percent encoding. The slashes in the third are encoded, because
  // `fetch` would otherwise resolve the `..` before sending. `abc123/shop` is a folder, which is
  // shown only with a slash at the end.
  it.each([
    ["abc123/%E0%A4%A", 400, "Bad path"],
    ["ABC/", 400, "Bad card id"],
    ["abc123/..%2f..%2fx", 403, "Forbidden"],
    ["abc123/passwd", 403, "Forbidden"],
    ["abc123/none.html", 404, "Not found"],
    ["abc123/shop", 404, "Not found"],
    ["fff/", 404, "Not found"],
  ])("refuses %s", async (path, status, text) => {
    expect(await answerTo(`/dna-preview/${path}`)).toEqual([status, text]);
  });
});
