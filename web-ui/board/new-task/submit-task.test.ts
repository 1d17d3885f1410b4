import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { queryClient } from "../../kit/rpc.js";
import { dismissToast, subscribeToasts } from "../../kit/toast-store.js";
import { answerCalls, Refusal } from "../../shell/page-server.fixture.js";
import { pastedFile } from "../../shell/terminal/pasted-files.js";
import { enhancePrompt } from "./enhance-prompt.js";
import { attachFiles, removeAttachment, withoutPath } from "./prompt-files.js";
import { cancelTask, isDiscarded, submitTask } from "./submit-task.js";
import { TaskDraft } from "./task-draft.js";

const destination = { slug: "shop", columnId: "backlog" };
const text = { title: "Fix", prompt: "Look" };

const createCard = vi.fn(async (_input: object) => ({ id: "c1" }));
const start = vi.fn(async (_input: object) => ({ taskId: "c1" }));
const answers = {
  "config.get": async (): Promise<object> => ({ cardDefaults: { skipPermissions: false } }),
  "project.get": async () => ({}),
  "project.branches": async () => ({ current: "next", branches: ["next"] }),
  "board.listAvailableSkills": async () => [],
  "project.repoShape": async () => ({ kind: "single" }),
  "board.createCard": createCard,
  "session.start": start,
};

const toasts: string[] = [];
let stopToasts = () => {};

beforeEach(() => {
  toasts.length = 0;
  stopToasts = subscribeToasts((shown) => {
    for (const { id, message } of shown) {
      toasts.push(message);
      queueMicrotask(() => dismissToast(id));
    }
  });
});

afterEach(() => {
  stopToasts();
  queryClient.clear();
  vi.clearAllMocks();
  vi.unstubAllGlobals();
});

function press(draft: TaskDraft, isStart = false) {
  const onClose = vi.fn();
  return { onClose, done: submitTask(draft, { destination, isStart, onClose }) };
}

/** Keeps uploads waiting. Returns a function that answers them in order. */
function holdUploads() {
  const waiting: ((answer: Response) => void)[] = [];
  const calls = globalThis.fetch;
  vi.stubGlobal("fetch", (address: string, init: RequestInit) =>
    address.startsWith("/api/upload-image")
      ? new Promise<Response>((resolve) => waiting.push(resolve))
      : calls(address, init),
  );
  return async (answer: object, status = 200) => {
    await vi.waitFor(() => expect(waiting).not.toEqual([]));
    waiting.shift()?.(Response.json(answer, { status }));
  };
}

describe('pressing "Create"', () => {
  it("waits for the user's defaults, and creates one card however often it is repeated", async () => {
    let answer = (_: object) => {};
    answerCalls({ ...answers, "config.get": () => new Promise<object>((resolve) => (answer = resolve)) });
    const draft = new TaskDraft(text);
    const first = press(draft, true);
    const second = press(draft, true);
    await second.done;
    await vi.waitFor(() => expect(queryClient.isFetching()).toBe(1));
    expect(createCard).not.toHaveBeenCalled();
    answer({ cardDefaults: { skipPermissions: false, planMode: false } });
    await first.done;
    expect(createCard).toHaveBeenCalledOnce();
    expect(createCard).toHaveBeenCalledWith(
      expect.objectContaining({
        prompt: "Look",
        baseRef: "next",
        dangerouslySkipPermissions: false,
        startingNow: true,
      }),
    );
    await vi.waitFor(() => expect(start).toHaveBeenCalledWith({ slug: "shop", cardId: "c1" }));
    expect(first.onClose).toHaveBeenCalledOnce();
    expect(second.onClose).not.toHaveBeenCalled();
    expect(draft.form).toMatchObject({ title: "", prompt: "" });
  });

  it.each(["config.get", "project.get", "board.createCard"])(
    "leaves the form as it is when %s is refused",
    async (procedure) => {
      answerCalls({
        ...answers,
        [procedure]: () => {
          throw new Refusal("Not now.");
        },
      });
      const draft = new TaskDraft(text);
      const { done, onClose } = press(draft, true);
      await done;
      expect(toasts).toEqual(["Not now."]);
      expect(draft.form).toMatchObject(text);
      expect(draft.progress.press).toBeNull();
      expect(onClose).not.toHaveBeenCalled();
      expect(start).not.toHaveBeenCalled();
    },
  );

  it("sends the same `wish` until the card exists, so that a lost response creates no second card", async () => {
    createCard.mockImplementationOnce(async () => {
      throw new Refusal("The connection broke.");
    });
    answerCalls(answers);
    const draft = new TaskDraft(text);
    await press(draft).done;
    await press(draft).done;
    draft.change(text);
    await press(draft).done;
    const [first, again, next] = createCard.mock.calls.map(([input]) => Reflect.get(input, "wish"));
    expect([typeof first, again === first, next === first]).toEqual(["string", true, false]);
  });

  it("can be cancelled, and the next card doesn't wait for it", async () => {
    answerCalls(answers);
    const answerUpload = holdUploads();
    const draft = new TaskDraft(text);
    attachFiles(draft, "shop", [new File(["a"], "a.png")]);
    await vi.waitFor(() => expect(draft.progress.upload).not.toBeNull());
    const { done } = press(draft);
    const next = cancelTask(draft);
    next.change({ title: "Other" });
    await press(next).done;
    await answerUpload({ absolutePath: "/up/a.png" });
    await done;
    expect(createCard).toHaveBeenCalledOnce();
    expect(createCard).toHaveBeenCalledWith(expect.objectContaining({ title: "Other" }));
    expect(next.form).toMatchObject({ prompt: "", attachments: [] });
    // The user can restore the task, including the file that was still being uploaded.
    expect(draft.form).toMatchObject({ title: "Fix", prompt: "Look /up/a.png ", attachments: [{}] });
  });

  it.each([
    ["cancelled", "made", false, 0],
    ["cancelled", "refused", true, 0],
    ["left", "made", false, 1],
    ["left", "refused", true, 0],
  ])(
    "in a form that is %s while its card is %s: loses text %s, starts %i agents",
    async (how, outcome, isLost, starts) => {
      let answer = () => {};
      const made = new Promise<void>((resolve) => (answer = resolve));
      createCard.mockImplementationOnce(async () => {
        await made;
        if (outcome === "refused") throw new Refusal("Not now.");
        return { id: "c1" };
      });
      answerCalls(answers);
      const draft = new TaskDraft();
      draft.change(text);
      const { done } = press(draft, true);
      await vi.waitFor(() => expect(createCard).toHaveBeenCalled());
      if (how === "cancelled") cancelTask(draft);
      const discarded = isDiscarded(draft);
      answer();
      expect(await discarded).toBe(isLost);
      await done;
      await vi.waitFor(() => expect(draft.progress.isStarting).toBe(false));
      expect(start).toHaveBeenCalledTimes(starts);
    },
  );

  it("waits for uploads, and stops if one fails", async () => {
    answerCalls(answers);
    const answerUpload = holdUploads();
    const draft = new TaskDraft(text);
    const files = ["a.exe", "b.png", "c.png"].map((name) => new File(["a"], name));
    attachFiles(draft, "shop", files.slice(1));
    const dropped = press(draft);
    await answerUpload({ absolutePath: "/up/b.png" });
    await answerUpload({ error: "Disk full." }, 500);
    await dropped.done;
    expect(createCard).not.toHaveBeenCalled();
    expect(draft.progress.uploadErrors).toEqual(["Upload failed: Disk full."]);

    attachFiles(draft, "shop", files.slice(0, 2));
    await answerUpload({ absolutePath: "/up/b2.png" });
    await draft.uploads;
    const refusal = "Upload failed: Blocked file type: a.exe. Executable files cannot be uploaded.";
    expect(draft.progress.uploadErrors).toEqual([refusal]);
    await press(draft).done;
    expect(createCard).toHaveBeenCalledWith(
      expect.objectContaining({ prompt: expect.stringMatching(/Look \/up\/b\.png {2}\/up\/b2\.png$/) }),
    );
  });
});

describe("the prompt", () => {
  it("isn't changed by a result for an earlier card", async () => {
    let answer: ((_: object) => void) | undefined;
    answerCalls({ ...answers, "board.enhancePrompt": () => new Promise((resolve) => (answer = resolve)) });
    const draft = new TaskDraft(text);
    const enhancing = enhancePrompt(draft, "shop");
    await vi.waitFor(() => expect(answer).toBeDefined());
    await press(draft).done;
    draft.change({ prompt: "Next" });
    answer?.({ enhancedPrompt: "Look closely" });
    await enhancing;
    expect(draft.form).toMatchObject({ prompt: "Next", previousPrompt: null });
    expect(draft.progress.isEnhancing).toBe(false);
  });

  it("keeps what the user typed while an agent rewrote it", async () => {
    answerCalls({ ...answers, "board.enhancePrompt": async () => ({ enhancedPrompt: "Look closely" }) });
    const draft = new TaskDraft(text);
    const enhancing = enhancePrompt(draft, "shop");
    draft.change({ prompt: "Look there" });
    await enhancing;
    expect(draft.form).toMatchObject({ prompt: "Look there", previousPrompt: null });
  });

  it.each([
    ["  if (a) /up/a.png  b", "  if (a)  b"],
    ["see /up/a.png", "see "],
    ["a\n\n    b /up/a.png \n", "a\n\n    b \n"],
    ["nothing  here", "nothing  here"],
  ])("loses only the path of a removed file: %j", (prompt, left) => {
    expect(withoutPath(prompt, "/up/a.png")).toBe(left);
    const attachment = { id: "1", name: "a", absolutePath: "/up/a.png", file: new File(["a"], "a.png") };
    const draft = new TaskDraft({ prompt });
    draft.change({ attachments: [attachment] });
    removeAttachment(draft, attachment);
    expect(draft.form).toMatchObject({ prompt: left, attachments: [] });
  });

  it.each([
    ["cells of a spreadsheet", "1\t2", ["image.png"], null],
    ["a screenshot", "", ["image.png"], "image.png"],
    ["a file with its name", "plan.pdf", ["plan.pdf"], "plan.pdf"],
    ["a program", "", ["setup.exe"], null],
    ["words", "words", [], null],
  ])("takes only a real file from what was pasted: %s", (_, words, names, taken) => {
    const files = names.map((name) => new File(["a"], name));
    expect(pastedFile({ getData: () => words, files, items: [] })?.name ?? null).toBe(taken);
  });
});
