/*
 * Checks the pure functions behind the editor that sets up loading a client's brain, without
 * rendering anything. One valid form is the shared base, and the validation cases spread their own
 * change over it, so the expected messages are just those that the change causes. The base gets a
 * fixed time, which keeps its start date independent of the day the tests run.
 */
import { describe, expect, it } from "vitest";
import type { BrainRun } from "../../../../common/records/brain-load.js";
import {
  changedProjects,
  driveFolderId,
  formFromProfile,
  type LoadProfileForm,
  newLoadForm,
  profileFromForm,
  validateLoadProfile,
  withProjects,
} from "./load-form.js";
import { runToUndo } from "./run-texts.js";

/**
 * Holds only the fields that the validation reads, hence the cast.
 */
const agents = [
  { id: "claude", label: "Claude Code", ready: true, reason: "" },
  { id: "cursor", label: "Cursor", ready: false, reason: "Cursor cannot run unattended here" },
] as unknown as Parameters<typeof validateLoadProfile>[1];
const departments = [{ id: "d", name: "D" }];
const form: LoadProfileForm = {
  ...newLoadForm(departments, "d", Date.parse("2026-03-31T10:00:00Z")),
  clientName: "Acme",
  projects: ["shop"],
  driveUrls: "https://drive.google.com/drive/u/1/folders/folder_12345",
};

it("turns a form into a profile and back without changes", () => {
  // Mixes the separators and notations that one text may contain: a folder link with an account
  // part, a document link, and a bare id of 13 characters, which counts as a folder.
  const links = `${form.driveUrls}\nhttps://docs.google.com/document/d/file-123/edit, bare_id_12345`;
  const profile = profileFromForm({ ...form, driveUrls: links, geminiFolders: "bare_id_12345" });
  expect(profile.sources.drive).toEqual({
    folderIds: ["folder_12345", "bare_id_12345"],
    fileIds: ["file-123"],
  });
  // The default start is 30 days before the given time: 2026-03-31 becomes 2026-03-01.
  expect(profile.backfillFrom).toBe("2026-03-01");
  expect(profileFromForm(formFromProfile(profile, ["shop"]))).toEqual(profile);
  // A bare id needs at least 10 characters, and this one has 9.
  expect(driveFolderId("short_123")).toBeNull();
});

describe("validateLoadProfile", () => {
  it.each<[Partial<LoadProfileForm>, string[]]>([
    [{}, []],
    [
      { clientName: " ", projects: [], driveUrls: "" },
      ["Enter a client name.", "Pick at least one project.", "Pick at least one source."],
    ],
    [{ driveUrls: "short_123" }, ["A Drive link is not a folder or file link."]],
    [{ gmailQuery: "has:attachment" }, ["Enter at least one client domain or address."]],
    [{ agentId: "cursor" }, ["Cursor cannot run here: Cursor cannot run unattended here"]],
    [{ saveTo: null }, ["Pick a department to save to."]],
    [{ saveTo: "left-it" }, ["Pick a department to save to."]],
    [{ itemCap: 12.5 }, ["The item cap must be from 1 to 1000."]],
  ])("finds the right problems for %j", (more, problems) => {
    expect(validateLoadProfile({ ...form, ...more }, agents, departments)).toEqual(problems);
  });

  it("needs no department if there are none", () => {
    const alone = { ...form, saveTo: newLoadForm([], null).saveTo };
    expect(validateLoadProfile(alone, agents, [])).toEqual([]);
    // Null means that the departments are unknown, so "d" isn't reported as a wrong department
    // too.
    expect(validateLoadProfile(form, agents, null)).toEqual([
      "Could not read your departments from the brain. Try again.",
    ]);
  });
});

it.each([
  ["one that comes", ["blog"], ["typed.example", "acme.example", "ann@mail.example"]],
  ["one that replaces another", ["bistro"], ["typed.example", "bistro.example"]],
  ["one of two that share a client", ["blog-2"], ["typed.example", "acme.example"]],
  ["none", [], ["typed.example"]],
])("only reads the mails of the chosen projects' clients: %s", (_, projects, domains) => {
  const known = [
    { slug: "blog", name: "Blog", clientDomains: ["Acme.example"], clientEmails: ["Ann@mail.example"] },
    { slug: "blog-2", name: "Blog 2", clientDomains: ["acme.example"] },
    { slug: "bistro", name: "Bistro", clientDomains: ["bistro.example"] },
  ];
  // The form now has the domains of both Acme projects. Switching to "blog-2" drops Ann's address,
  // which only "blog" has, but keeps the shared acme.example. The typed domain belongs to no known
  // project, so it survives each change.
  const before = withProjects({ ...form, domains: ["typed.example"] }, ["blog", "blog-2"], known);
  expect(withProjects(before, projects, known)).toMatchObject({ projects, domains });
});

it("chooses the newest run that wrote something for undoing", () => {
  const counts = { created: 0, updated: 0, superseded: 0 };
  const run = (day: number, more: object) =>
    ({ id: `${day}`, startedAt: `2026-01-0${day}T06:00:00Z`, status: "done", counts, ...more }) as BrainRun;
  const wrong = run(2, { counts: { ...counts, superseded: 1 } });
  // Neither may be chosen: one is already undone, the other wrote nothing.
  const later = [run(3, { status: "undone", counts: null }), run(4, {})];
  expect(runToUndo([run(1, { counts: null }), ...later, wrong])).toBe(wrong);
  expect(runToUndo(later)).toBeUndefined();
});

it("keeps links that a colleague has added", () => {
  // "shop" was deselected and "new" was added. "old" was merely left selected, so it doesn't come
  // back after a colleague has unlinked it.
  expect(changedProjects(["shop", "linked-since"], ["shop", "old"], ["old", "new"])).toEqual([
    "linked-since",
    "new",
  ]);
});
