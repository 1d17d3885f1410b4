/*
 * Runs the chip editor against a simulated server whose state lives in `registry`. Tests change
 * that state directly to play another window, a lost response or a restart, and then check what
 * the editor shows and what was stored. `beforeEach` renews the registry, but editors and lists
 * kept in modules carry over between tests.
 */
import { beforeEach, describe, expect, it } from "vitest";
import type { ChipDraft, ChipFamily, ChipFile } from "../../../common/cowork/chip-package.js";
import { answerCalls } from "../../shell/page-server.fixture.js";
import { ChipEditing } from "./chip-editing.js";
import { NO_FAMILY } from "./chip-text.js";
import { isSampleReady, isUnsaved, SAMPLE_LOST, STALE_DRAFT } from "./editor-state.js";
import { dropEditing, openEditing } from "./kept-editings.js";
import type { ChipTarget } from "./read-chip.js";
import { parseEdits } from "./stored-edits.js";

/** The simulated registry with one chip, and how the server answers the editor. */
let registry: {
  files: ChipFile[];
  /**
   * Changes with each stored draft. An editor must name the current one to save over it.
   */
  hash: string;
  draft: (ChipDraft & { status: string }) | null;
  saves: number;
  /**
   * How many of the next drafts are stored although the editor gets no response. After each of them, the server is
   * unreachable.
   */
  losesAnswers: number;
  /**
   * While true, listing submissions and saving drafts fail. The other calls still answer.
   */
  isSilent: boolean;
  status: { making: boolean; done: boolean; error: string | null };
  submitted: string[];
};

const skill = (content: string): ChipFile[] => [{ path: "SKILL.md", content }];
const target: ChipTarget & { family: ChipFamily } = {
  ...{ id: "audit", label: "Audit", family: "marketing", groupId: "seo", description: null },
  ...{ tools: null, dependsOn: [], version: 1 },
};
const rights = { canPlatformChips: false, everyOrgOnly: false };

/**
 * Stores a draft as the server would. Tests also call it directly to act as another window, which
 * makes the hash known to an open editor outdated.
 */
function store(draft: ChipDraft): void {
  registry.saves += 1;
  registry.hash = `h${registry.saves}`;
  registry.files = [...draft.files];
  registry.draft = { ...draft, status: "draft" };
}

beforeEach(() => {
  registry = {
    files: skill("one\ntwo"),
    hash: "h0",
    draft: null,
    saves: 0,
    losesAnswers: 0,
    isSilent: false,
    status: { making: false, done: false, error: null },
    submitted: [],
  };
  const listen = () => {
    if (registry.isSilent) throw new Error("fetch failed");
  };
  answerCalls({
    "capabilities.submissions": () => {
      listen();
      // There is no submission until a draft has been stored. From then on its hash is the one
      // that the editor compares with its own.
      const { draft, hash } = registry;
      const known = {
        ...{ capabilityId: "audit", label: "Audit", version: 2, mine: true, reviewHash: hash },
        ...{ sampleSummary: draft?.sample?.summary, sampleInput: draft?.sample?.input },
      };
      return { submissions: draft ? [{ ...known, status: draft.status, dependsOn: [] }] : [] };
    },
    "capabilities.library": () => ({ capabilities: [{ ...target, sourceRepo: null }] }),
    "capabilities.preview": () => ({ sample: null, canMake: false }),
    "capabilities.versionFiles": () => ({ files: registry.files, reviewHash: registry.hash }),
    "capabilities.saveDraft": (draft: ChipDraft) => {
      listen();
      // A new chip is refused if a draft exists already, any other draft if it is based on an
      // older hash.
      if (draft.newChip ? registry.draft : draft.baseHash !== registry.hash) throw new Error(STALE_DRAFT);
      // Store before failing, because a lost response means that the server did do the work.
      store(draft);
      if (registry.losesAnswers > 0) {
        registry.losesAnswers -= 1;
        registry.isSilent = true;
        throw new Error("fetch failed");
      }
      return { version: 2, reviewHash: registry.hash };
    },
    "capabilities.makeReviewSample": () => {
      // The sample stays in the making until a test sets another status.
      registry.status = { making: true, done: false, error: null };
      return { started: true };
    },
    "capabilities.reviewSampleStatus": () => registry.status,
    "capabilities.reviewSampleFile": () => ({ contentType: "text/markdown", base64: "YQ==" }),
    "capabilities.submitDraft": () => {
      registry.submitted.push(registry.files[0]?.content ?? "");
      return { ok: true };
    },
  });
});

/**
 * Creates a separate editor each time, like another window. The target must be set before opening,
 * because an editor with neither a target nor a saved text reads nothing.
 */
async function open(more: Partial<ChipTarget> = {}): Promise<ChipEditing> {
  const editing = new ChipEditing({ chipId: "audit" });
  editing.target = { ...target, ...more };
  await editing.open();
  return editing;
}
const write = (editing: ChipEditing, content: string) => editing.typeFile(0, { content });
const textOf = (editing: ChipEditing) => editing.get().text?.files[0]?.content;

describe("saving a chip", () => {
  it("keeps what was typed in the meantime", async () => {
    const editing = await open();
    write(editing, "first");
    // Not awaited, so that the next line types while the save is running. The draft with "first"
    // has already been put together by then.
    const saving = editing.saveDraft();
    write(editing, "second");
    await saving;
    expect([textOf(editing), isUnsaved(editing.get())]).toEqual(["second", true]);
    await editing.saveDraft();
    expect([registry.files, editing.get().error, isUnsaved(editing.get())]).toEqual([
      skill("second"),
      null,
      false,
    ]);
  });

  it.each([
    ["a chip", () => open()],
    [
      "a new chip",
      async () => {
        const editing = openEditing(null, rights);
        editing.type({ label: "Audit" });
        return editing;
      },
    ],
  ])("works again after a lost response: %s", async (_, begin) => {
    const editing = await begin();
    write(editing, "first");
    registry.losesAnswers = 1;
    // The draft is stored, but the server then falls silent, so the editor can't find out and has
    // to report the failure.
    await editing.saveDraft();
    expect(editing.get().error).toBe("fetch failed");
    registry.isSilent = false;
    write(editing, "second");
    // The server refuses this at first, since "first" is stored already. The editor recognizes its
    // own lost draft and sends the text again, based on that one.
    await editing.saveDraft();
    expect([registry.files, editing.get().error]).toEqual([skill("second"), null]);
  });

  it("fails if another window has saved, and reopening loses nothing", async () => {
    const editing = await open();
    write(editing, "mine");
    editing.type({ groupId: "ads", summary: "My request" });
    store({ record: { ...target }, files: skill("theirs"), sample: null, tools: null });
    await editing.saveDraft();
    expect([registry.files, editing.get().error]).toEqual([skill("theirs"), STALE_DRAFT]);
    await editing.read();
    // Both sides changed the file, so the newer text takes its place and the typed one is set
    // aside. The group and the request were changed only here, so they stay.
    expect(editing.get()).toMatchObject({
      error: null,
      text: { groupId: "ads", summary: "My request", files: skill("theirs") },
      setAside: [{ path: "SKILL.md", text: "mine" }],
    });
    await editing.saveDraft();
    expect(editing.get()).toMatchObject({ error: null, setAside: [] });
  });
});

it("reopens a new chip that has since been saved in another window", async () => {
  const editing = openEditing(null, rights);
  editing.type({ label: "Audit" });
  write(editing, "mine");
  await editing.saveDraft();
  store({ record: { ...target }, files: skill("theirs"), sample: null });
  await editing.saveDraft();
  expect(editing.get().error).toBe(STALE_DRAFT);
  // This editor never had a target, so it finds the chip through what it last saved.
  await editing.read();
  expect([textOf(editing), editing.get().error]).toEqual(["theirs", null]);
  dropEditing(editing);
});

describe("a review sample", () => {
  const make = async () => {
    const editing = await open();
    editing.type({ summary: "A request" });
    await editing.makeSample();
    return editing;
  };

  it("is only valid for the text that it was made from", async () => {
    const editing = await make();
    await editing.followSample();
    // Still being made at this point, so asking changes nothing.
    expect(isSampleReady(editing.get())).toBe(false);
    registry.status = { making: false, done: true, error: null };
    await editing.followSample();
    expect(isSampleReady(editing.get())).toBe(true);
    // The sample remembers the text it was made from, and that no longer matches.
    editing.type({ summary: "Another request" });
    expect(isSampleReady(editing.get())).toBe(false);
  });

  it("is found by the next editor, which reports a failure if the server was restarted", async () => {
    await make();
    const second = await open();
    expect(second.get().sample?.state).toBe("making");
    // Neither making, done nor failed: this is how a server answers that has forgotten the sample.
    registry.status = { making: false, done: false, error: null };
    const third = await open();
    // The second editor learns of the loss by asking again. The third knows from the list shared
    // by the editors on this page that a sample was being made.
    for (const editing of [second, third]) await editing.followSample();
    expect([second, third].map((editing) => editing.get().sample?.error)).toEqual([SAMPLE_LOST, SAMPLE_LOST]);
  });
});

it("submits only a text that this editor has saved or read", async () => {
  const editing = await open();
  write(editing, "mine");
  await editing.saveDraft();
  editing.type({ summary: "A request" });
  await editing.saveDraft();
  store({ record: { ...target }, files: skill("theirs"), sample: null });
  // With a sample request, submitting doesn't save first. It compares the hash of the last save
  // with the open draft and stops, because the other window has replaced it.
  await editing.submit();
  expect([registry.submitted, editing.get().error]).toEqual([[], STALE_DRAFT]);
  await editing.read();
  // Without a request, submitting takes the other path, which may save first.
  editing.type({ summary: "" });
  await editing.submit();
  expect([registry.submitted, editing.get().isSubmitted]).toEqual([["theirs"], true]);
});

it("doesn't use guesses to overwrite what another browser saved", async () => {
  store({ record: { ...target, family: "security" }, files: skill("theirs"), sample: null });
  const untouched = await open({ family: null });
  await untouched.submit();
  // The one save is the call to `store` above. An untouched text is submitted as it is, even
  // though the family is unknown here.
  expect([registry.saves, registry.submitted]).toEqual([1, ["theirs"]]);
  const edited = await open({ family: null });
  write(edited, "mine");
  await edited.saveDraft();
  // An edit would have to be saved with a family, so the user must choose one first.
  expect([registry.saves, edited.get().error]).toEqual([1, NO_FAMILY]);
  edited.type({ family: "security" });
  await edited.saveDraft();
  expect(registry.draft).toMatchObject({ record: { family: "security" }, files: skill("mine") });
});

it("keeps unsaved text for the next editor of the same chip only", async () => {
  const editing = openEditing(target, rights);
  await editing.open();
  // Nothing was typed, so the first editor isn't worth keeping.
  expect(openEditing(target, rights)).not.toBe(editing);
  const typed = openEditing(target, rights);
  await typed.open();
  write(typed, "an hour of work");
  expect(openEditing({ ...target, id: "other" }, rights)).not.toBe(typed);
  expect(openEditing(target, rights)).toBe(typed);
  const { chipId, text, saved, setAside } = typed.get();
  // The round trip through JSON imitates stored edits. The entry with an incomplete text and the
  // null must be dropped without losing the good one.
  const stored = JSON.parse(JSON.stringify([{ chipId, text, saved, setAside }, { chipId, text: {} }, null]));
  expect(parseEdits(stored)).toEqual([stored[0]]);
});
