/*
 * Runs the brand code against a sandboxed home folder and a test cloud, and checks both the brand
 * in memory and the files on disk. A load asks the cloud who is signed in, sets the current brand
 * and organization, and then writes the logo and the guide. The current brand and the last write's
 * result belong to the module and outlive a test. So `beforeEach` clears the brand, and tests load
 * or write before they look at a result.
 */
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it } from "vitest";
import { NEUTRAL_BRAND } from "../../../common/org-brand.js";
import { openSandbox, openTeamCloud, type Sandbox, type TeamCloud } from "../../../test/bench/index.js";
import {
  clearCurrentBrand,
  currentBrand,
  currentOrgId,
  setCurrentBrand,
  setCurrentOrgId,
} from "./current-brand.js";
import { cloudWhoamiName, loadOrgBrand, refreshOrgBrand } from "./load-org-brand.js";
import { lastWriteBack, writeBackCurrentBrand } from "./write-back.js";

const row = { company_name: "Acme", guide_yaml: "logo:\n  path: a.svg\nfont: Inter", has_logo: true };
const OURS = "# Written by Plenara ";

let sandbox: Sandbox;
let cloud: TeamCloud;
let guide: string;
/**
 * This is a function because `cloud` is replaced before each test. It also serves as the
 * `getCloud` argument of `refreshOrgBrand`.
 */
const access = () => ({ workersUrl: `${cloud.url}/`, apiToken: cloud.token });
const read = (path: string) => readFileSync(path, "utf8");
const load = () => loadOrgBrand(access(), { keepOnFailure: true });
const inBrandDir = (name: string) => join(sandbox.dataDir, "brand", name);
/**
 * Puts a text of the user's own where the guide belongs. It creates the folder too, because it may
 * run before the first load has done so.
 */
function own(text: string) {
  mkdirSync(join(sandbox.home, ".claude"), { recursive: true });
  writeFileSync(guide, text);
}

beforeEach(async () => {
  sandbox = openSandbox({ apply: true });
  cloud = await openTeamCloud();
  cloud.brand.row = row;
  cloud.brand.files.set("logo", { type: "image/svg+xml", text: "<svg/>" });
  guide = join(sandbox.home, ".claude", "branding.yml");
  clearCurrentBrand();
});

describe("loadOrgBrand", () => {
  it("writes the guide with this machine's logo, and again only if something has changed", async () => {
    expect(await load()).toBe(true);
    expect(currentBrand()).toMatchObject({ companyName: "Acme", emailSendPolicy: "draft_only" });
    // The record says `path: a.svg`, which means nothing on this machine. The written guide names
    // the stored copy instead, as a quoted absolute path, and keeps the other lines.
    expect(read(guide)).toContain(
      `\nlogo:\n  path: ${JSON.stringify(inBrandDir("logo.svg"))}\nfont: Inter\n`,
    );
    expect([read(inBrandDir("logo.svg")), read(inBrandDir("logo.svg.org"))]).toEqual(["<svg/>", "org-1"]);
    expect(lastWriteBack()).toMatchObject({ status: "written", path: guide });
    await load();
    // The same logo was fetched again, but its bytes, its marker and the guide's text are all
    // equal to what is on disk.
    expect(lastWriteBack()?.status).toBe("unchanged");
    cloud.brand.files.set("logo", { type: "image/svg+xml", text: "<svg></svg>" });
    await load();
    // The logo is still called `logo.svg`, so the guide's text is the same and `writeGuide`
    // reports "unchanged". The changed logo turns that into "written".
    expect(lastWriteBack()?.status).toBe("written");
    // No temporary file is left over. There is no backup either, because a guide that starts with
    // our mark isn't the user's own text.
    expect(readdirSync(join(sandbox.home, ".claude"))).toEqual(["branding.yml"]);
  });

  it.each([
    ["send_allowed", "send_allowed"],
    ["SEND_ALLOWED", "draft_only"],
    [undefined, "draft_only"],
  ])("reads the send policy %s as %s", async (email_send_policy, expected) => {
    // The blank short name must come out as undefined. The voice has only a tone, and its missing
    // lists must come out empty.
    cloud.brand.row = {
      ...row,
      email_send_policy,
      short_name: " ",
      founded_year: 2010,
      voice: { tone: "Dry" },
    };
    await load();
    expect(currentBrand()).toMatchObject({
      ...{ emailSendPolicy: expected, shortName: undefined, foundedYear: 2010 },
      voice: { tone: "Dry", bannedWords: [], bannedPhrases: [], rules: [] },
    });
    expect(read(guide)).toContain(`sendPolicy: ${expected}\n`);
  });

  // The last column says whether the brand stays. Only an answer of 401 or 403 counts as a
  // refusal. A dropped connection, a 500 or an HTML page says nothing about whose brand it is.
  it.each([
    ["out of reach", { drop: true }, true],
    ["broken", { status: 500 }, true],
    ["behind a sign-in page", { text: "<html>" }, true],
    ["not ours any more", { status: 401 }, false],
  ])("keeps the brand if it can't be read, but not if access is refused: %s", async (_, reply, isKept) => {
    await load();
    cloud.replace("GET /api/whoami", reply);
    await refreshOrgBrand(access);
    expect([currentBrand().companyName, currentOrgId()]).toEqual(isKept ? ["Acme", "org-1"] : ["", ""]);
    // Clearing the brand affects only memory. A failed load returns before anything is written, so
    // the guide stays on disk.
    expect(existsSync(guide)).toBe(true);
    // Without `keepOnFailure`, any failure clears the brand, even in the cases where the refresh
    // has just kept it.
    expect(await loadOrgBrand(access())).toBe(false);
    expect(currentBrand()).toEqual(NEUTRAL_BRAND);
  });

  it("discards its result if the user signs in or out in the meantime", async () => {
    cloud.replace("GET /api/whoami", { json: { brand: row, orgId: "old" }, delayMs: 50 });
    // The load notes the brand's generation before it first waits. The next line raises that
    // number during the 50 ms delay, so the late answer no longer counts.
    const loading = load();
    setCurrentBrand({ ...NEUTRAL_BRAND, companyName: "Newer" });
    expect(await loading).toBe(false);
    expect(currentBrand().companyName).toBe("Newer");
    expect(await loadOrgBrand(null)).toBe(false);
    expect(currentBrand()).toEqual(NEUTRAL_BRAND);
  });

  it("returns the name of the signed-in user", async () => {
    cloud.documents.set("/api/whoami", { name: " Ann " });
    expect(await cloudWhoamiName(access())).toBe("Ann");
    cloud.replace("GET /api/whoami", { status: 500 });
    expect([await cloudWhoamiName(access()), await cloudWhoamiName(null)]).toEqual(["", ""]);
  });
});

describe("the guide's file", () => {
  it("saves each of the user's own texts once before replacing it", async () => {
    own("first");
    await load();
    expect(lastWriteBack()).toMatchObject({ status: "written", backup: `${guide}.before-voxbury` });
    // The first backup name is taken by a different text, so this one gets the suffix `-2`.
    own("second");
    await load();
    expect(lastWriteBack()?.backup).toBe(`${guide}.before-voxbury-2`);
    // The search for a free name meets the first backup, finds the same text in it and stops. The
    // guide is replaced without a new copy.
    own("first");
    await load();
    expect(lastWriteBack()).not.toHaveProperty("backup");
    expect(readdirSync(join(sandbox.home, ".claude")).sort()).toEqual([
      ...["branding.yml", "branding.yml.before-voxbury", "branding.yml.before-voxbury-2"],
    ]);
    expect([read(`${guide}.before-voxbury`), read(`${guide}.before-voxbury-2`)]).toEqual(["first", "second"]);
    expect(read(guide)).toContain(OURS);
  });

  it("isn't changed if it is a link", async () => {
    own("");
    const target = join(sandbox.home, "mine.yml");
    // The target starts with our mark, so its text alone would allow replacing it. Only the link
    // protects it.
    writeFileSync(target, `${OURS}long ago`);
    rmSync(guide);
    symlinkSync(target, guide);
    await load();
    expect(lastWriteBack()?.status).toBe("skipped-symlink");
    // Without a guide in the record, the load takes the other path, `withdrawGuide`. A link's
    // content isn't read there, so it doesn't count as ours.
    cloud.brand.row = { company_name: "Acme" };
    await load();
    expect(lastWriteBack()?.status).toBe("skipped-no-guide");
    expect([lstatSync(guide).isSymbolicLink(), read(target)]).toEqual([true, `${OURS}long ago`]);
  });

  it("says that there is no guide any more, but doesn't replace the user's own file", async () => {
    await load();
    cloud.brand.row = { company_name: "Acme" };
    await load();
    expect(read(guide)).toBe(
      `${OURS}for Acme. Acme has no brand guide yet. Set one in Quellan, the organization's Brand page.\n`,
    );
    // This text lacks our mark, so withdrawing leaves it alone. The status is the same as if the
    // guide had been replaced.
    own("mine");
    await load();
    expect([lastWriteBack()?.status, read(guide)]).toEqual(["skipped-no-guide", "mine"]);
  });
});

describe("the logo", () => {
  it("doesn't keep the guide from being written if it can't be fetched, and an earlier logo stays in use", async () => {
    const back = cloud.replace("GET /api/org-brand/files/logo", { status: 500 });
    await load();
    // No logo was stored earlier, so the path from the record stays in the guide.
    expect(read(guide)).toContain("path: a.svg");
    back();
    await load();
    cloud.replace("GET /api/org-brand/files/logo", { status: 500 });
    // Without a fetched file, only `logo_type` can tell that the stored logo is `logo.svg` and not
    // `logo.png`. The new send policy changes the guide's text, which proves that it was written
    // despite the failure.
    cloud.brand.row = { ...row, logo_type: "image/svg+xml", email_send_policy: "send_allowed" };
    await load();
    expect(read(guide)).toMatch(/logo\.svg".*sendPolicy: send_allowed/s);
  });

  it("is never marked as another organization's", async () => {
    const other = await openTeamCloud();
    other.brand.files.set("logo", { type: "image/png", text: "theirs" });
    cloud.replace("GET /api/org-brand/files/logo", {
      text: "ours",
      headers: { "content-type": "image/png" },
      delayMs: 50,
    });
    const brand = { ...NEUTRAL_BRAND, companyName: "Acme", hasLogo: true, guideYaml: "logo:\n  path: a" };
    setCurrentBrand(brand);
    setCurrentOrgId("ours");
    // Not awaited, so that the organization changes while the logo is still on its way. The call
    // has already taken the brand, the id and the access. If it read the id later, it would mark
    // the first organization's logo as "theirs".
    const first = writeBackCurrentBrand(access());
    setCurrentBrand({ ...brand, companyName: "Other" });
    setCurrentOrgId("theirs");
    const second = writeBackCurrentBrand({ workersUrl: other.url, apiToken: other.token });
    await first;
    // Both organizations use the name `logo.png`. The second call waits in the queue, so the first
    // one's file and marker can be checked together here.
    expect([read(inBrandDir("logo.png")), read(inBrandDir("logo.png.org"))]).toEqual(["ours", "ours"]);
    await second;
    expect([read(inBrandDir("logo.png")), read(inBrandDir("logo.png.org"))]).toEqual(["theirs", "theirs"]);
    // The first organization has no logo now, and must not get the other one's.
    cloud.replace("GET /api/org-brand/files/logo", { status: 404 });
    setCurrentOrgId("ours");
    // The stored logo is still marked "theirs", which doesn't match "ours". It isn't usable, and
    // the guide keeps the path from its own text.
    await writeBackCurrentBrand(access());
    expect(read(guide)).toContain("path: a\n");
  });
});
