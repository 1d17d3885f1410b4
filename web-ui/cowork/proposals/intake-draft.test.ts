/*
 * Tests the autosaved draft of a proposal against a small server in memory. `answerCalls` routes
 * the draft's requests to that server, `way` delays them or makes them fail, and fake timers
 * decide when a pause is over. `items` is what the server has stored, and `saves` is what it was
 * sent, including the saves that failed. The tests type into a draft, let time pass, and compare
 * both with what the draft shows.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { CHANGED_ELSEWHERE } from "../../../common/changed-elsewhere.js";
import { type Proposal, readProposal } from "../../../common/cowork/plans/proposal.js";
import { subscribeToasts } from "../../kit/toast-store.js";
import { answerCalls, Refusal } from "../../shell/page-server.fixture.js";
import { type IntakeDraft, intakeDraft } from "./intake-draft.js";

interface Saved {
  itemId?: string;
  intakeKey?: string;
  content: Proposal;
  began?: Proposal;
}

/** The server's items, by id. */
let items: Map<string, { intakeKey?: string; content: Proposal }>;
let saves: Saved[];
/** Called during each save: `there` before the server has it, `back` before the server responds. */
let way: { there: () => unknown; back: () => unknown };

beforeEach(() => {
  // Only these two are faked, so promises still settle by themselves. Time must be moved with
  // `pass`, which also lets pending promises run.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  items = new Map();
  saves = [];
  way = { there: () => {}, back: () => {} };
  answerCalls({
    "coworker.saveProposalDraft": async (input: Saved) => {
      // Recorded before `way.there`, so a save that is refused counts too, and a `way.there`
      // function finds its own request at the end of `saves`.
      saves.push(input);
      await way.there();
      const { intakeKey, content } = input;
      // Finds the item that an earlier save with the same key has created. This makes a repeated
      // first save harmless when its response was lost and the client knows no id.
      const made = [...items].find(([, item]) => item.intakeKey === intakeKey)?.[0];
      // An id counts only while its item exists. After a deletion the key is tried, and then a new
      // item is made.
      const known = input.itemId && items.has(input.itemId) ? input.itemId : made;
      const itemId = known ?? `item${items.size + 1}`;
      // The spread comes second, so an existing item keeps its first key, while the content is
      // replaced as a whole.
      items.set(itemId, { intakeKey, ...items.get(itemId), content });
      // A failure here comes after the item was stored, so the client sees an error for a save
      // that worked.
      await way.back();
      return { itemId };
    },
    "coworker.getProposalDraft": ({ itemId }: { itemId: string }) => ({
      content: readProposal(items.get(itemId)?.content),
    }),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const fail = () => {
  throw new Error("no");
};
const type = (draft: IntakeDraft, approach: string) => draft.edit({ creative: { approach } });
const texts = () => [...items.values()].map(({ content }) => content.creative.approach);
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
/**
 * The read is started first and time is moved while it runs, because awaiting it alone could hang
 * on a fake timer. The 10 ms are too short to set off an autosave.
 */
const readAgain = (draft: IntakeDraft) => Promise.all([draft.readAgain(), pass(10)]);
/**
 * An item as the list of items would give it, with the key that links it to a draft in this
 * window.
 */
const found = (id: string) => ({ id, links: { intakeKey: items.get(id)?.intakeKey } });

describe("the draft of a proposal", () => {
  it("is saved once after a pause, and at once when its dialog closes", async () => {
    const draft = intakeDraft(undefined);
    const close = draft.open();
    for (const text of ["a", "ab", "abc"]) {
      // Each edit restarts the pause. The last one is 700 ms old when the loop ends without a
      // save, and 900 ms old after the next pass, when there must be one.
      type(draft, text);
      await pass(700);
    }
    expect(saves).toEqual([]);
    await pass(200);
    expect(draft.get()).toMatchObject({ itemId: "item1", saving: "saved" });
    type(draft, "abcd");
    // Closing must not wait for the pause, so 1 ms is enough for the second save.
    close();
    await pass(1);
    expect([saves.length, texts()]).toEqual([2, ["abcd"]]);
    // The next dialog is for another proposal.
    expect(intakeDraft(undefined)).not.toBe(draft);
  });

  it("ends up as one item with the last text, even if saves fail and dialogs close", async () => {
    // A fixed seed gives the same sequence in each run, so a failure can be repeated. The first
    // step yields 7 * 48,271 = 337,897, and `draw(3)` makes 1 of it.
    let seed = 7;
    const draw = (limit: number) => {
      seed = (seed * 48_271) % 2_147_483_647;
      return seed % limit;
    };
    // Waits up to 1,499 ms and then fails about one time in three. It is used in both directions,
    // so requests get lost as well as responses.
    const hazard = async () => {
      await new Promise((done) => setTimeout(done, draw(1_500)));
      if (draw(3) === 0) fail();
    };
    for (let round = 0; round < 20; round += 1) {
      items.clear();
      way = { there: hazard, back: hazard };
      let draft = intakeDraft(undefined);
      let close = draft.open();
      type(draft, "0");
      let last = "0";
      for (let step = 1; step < 15; step += 1) {
        // The form can be missing while a reopened draft is still loading. Nothing is typed then,
        // and `last` must stay as it was.
        if (draw(3) > 0 && draft.get().form) {
          last = String(step);
          type(draft, last);
        }
        if (draw(3) === 0) {
          close();
          await pass(draw(900));
          // There may be no item yet, if no save has arrived. The dialog is then opened as for a
          // new proposal and must still continue the same draft.
          const [id] = items.keys();
          draft = intakeDraft(id ? found(id) : undefined);
          close = draft.open();
        }
        await pass(draw(1_200));
      }
      way = { there: () => {}, back: () => {} };
      // With the hazards gone, this leaves time for requests under way and for another attempt to
      // store the last text.
      await pass(5_000);
      close();
      await pass(5_000);
      // Compares the whole list, so a duplicate item fails the test just as a lost edit does.
      expect(texts()).toEqual([last]);
    }
  });

  it("reports that its last edit could not be stored, and still has it when it is opened again", async () => {
    const toasts: string[] = [];
    const stop = subscribeToasts((shown) => {
      toasts.splice(0, toasts.length, ...shown.map(({ message, sticky }) => `${sticky} ${message}`));
    });
    const draft = intakeDraft(undefined);
    const close = draft.open();
    type(draft, "first");
    // The first save is stored but its response fails. From `way.there = fail` on, saves don't
    // reach the server at all.
    way.back = fail;
    await pass(900);
    type(draft, "kept");
    way.there = fail;
    close();
    await pass(10);
    expect(toasts.at(-1)).toMatch(/^true Autosave failed: /);
    stop();
    way = { there: () => {}, back: () => {} };
    // The response to the first save was lost, but the server has created an item.
    const again = intakeDraft(found("item1"));
    expect(again.get().form?.creative.approach).toBe("kept");
    // Opens the draft and closes it at once, which stores the kept text without a pause.
    again.open()();
    await pass(10);
    expect(texts()).toEqual(["kept"]);
  });

  it("shows changes from another window if nothing is unsaved here, and keeps texts as they were typed", async () => {
    const content = readProposal({ overview: { locations: ["A"] } });
    if (!content) throw new Error("This is a proposal.");
    items.set("old", { content });
    const draft = intakeDraft({ id: "old" });
    draft.open();
    await pass(10);
    expect(draft.get().form?.overview.locations).toBe("A");
    const { overview } = draft.get().form ?? {};
    if (!overview) throw new Error("It was read.");
    draft.edit({ overview: { ...overview, locations: "A\nB\n" } });
    await readAgain(draft);
    await pass(900);
    // The server now has ["A", "B"], which says nothing of the final line break. Taking over its
    // version would remove the line that the user has just begun.
    await readAgain(draft);
    expect(draft.get().form?.overview.locations).toBe("A\nB\n");
    expect(items.get("old")?.content.overview.locations).toEqual(["A", "B"]);

    items.set("old", { content: { ...content, creative: { approach: "theirs" } } });
    await readAgain(draft);
    expect(draft.get().form?.creative.approach).toBe("theirs");
    // Reading an item that is gone must not empty the form.
    items.clear();
    await readAgain(draft);
    expect(draft.get().form?.creative.approach).toBe("theirs");
  });

  it("shows somebody else's change to the same field, and stores the other fields in the meantime", async () => {
    const content = readProposal({ creative: { approach: "old" } });
    if (!content) throw new Error("This is a proposal.");
    items.set("shared", { content });
    const draft = intakeDraft({ id: "shared" });
    draft.open();
    await pass(10);
    items.set("shared", { content: { ...content, creative: { approach: "theirs" } } });
    // Plays the server's check for one field. A save passes if it began from the stored approach,
    // or if it leaves the approach as it began. Otherwise it is refused, and the refusal names the
    // field.
    way.there = () => {
      const { began, content: sent } = saves.at(-1) ?? {};
      if (began?.creative.approach === items.get("shared")?.content.creative.approach) return;
      if (began?.creative.approach === sent?.creative.approach) return;
      throw new Refusal("Changed elsewhere.", { type: CHANGED_ELSEWHERE, fields: ["creative.approach"] });
    };
    type(draft, "mine");
    draft.edit({ client: "Bell" });
    await pass(900);
    // The save with "mine" is refused, so the draft sends another one within the same pass. That
    // one carries the new client but the approach it began from, "old", and therefore passes.
    expect(saves.at(-1)?.content).toMatchObject({ client: "Bell", creative: { approach: "old" } });
    expect(draft.get()).toMatchObject({
      form: { creative: { approach: "mine" } },
      theirs: { "creative.approach": "theirs" },
    });
    // The save that passed has overwritten the whole content, including "theirs", so the other
    // person's text is put back.
    items.set("shared", { content: { ...content, creative: { approach: "theirs" } } });
    // Insisting sends "mine" again, now as a change that began from "theirs", which the check
    // accepts.
    draft.insist("creative.approach");
    await pass(10);
    expect([texts(), draft.get().theirs, draft.isUnsaved]).toEqual([["mine"], {}, false]);
  });

  it("is stored again if its item is deleted", async () => {
    const draft = intakeDraft(undefined);
    draft.open();
    type(draft, "first");
    await pass(900);
    items.clear();
    // Two edits show that the item is made again once and then updated, not created for each save.
    for (const text of ["more", "most"]) {
      type(draft, text);
      await pass(900);
    }
    expect(texts()).toEqual(["most"]);
  });

  it("is sent when the page closes", async () => {
    const requests = vi.spyOn(globalThis, "fetch");
    const draft = intakeDraft(undefined);
    draft.open();
    type(draft, "last");
    draft.sendLastWords();
    await vi.waitFor(() => expect(texts()).toEqual(["last"]));
    // `keepalive` lets the browser finish the request after the page is gone.
    expect(requests.mock.calls[0]?.[1]?.keepalive).toBe(true);
    // If the browser shows the page again, its next save updates the same item.
    await pass(900);
    // The draft never handled that response as a normal save, so the shared key is what leads its
    // next save to "item1".
    expect([texts(), draft.get().itemId]).toEqual([["last"], "item1"]);
  });
});
