import { isObject, textOf } from "../../../common/json.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { type CoworkItem, refreshCowork } from "../../shell/cowork/cowork-items.js";
import { KeptState } from "../../shell/kept-state.js";
import { forgetRewriting, keepEarlier } from "../../shell/rewriting.js";
import { runOnceAtATime } from "../../shell/under-way.js";
import { readAsked } from "../jobs/asked.js";
import type { Cartridge, StudioArgs } from "./studio-form.js";

/** An image that the user chose on this computer. */
interface Picture {
  filename: string;
  /** The whole image as a data URL. Empty if it belongs to an earlier request: the user has to choose it again. */
  url: string;
}

interface StudioWork {
  /** The item whose result the dialog shows instead of its form. */
  itemId: string | null;
  cartridgeId: string;
  /** The chosen images, by input name. They are too large to be kept when the page reloads. */
  pictures: Readonly<Record<string, Picture | undefined>>;
}

/** What the user typed, by cartridge id. */
export const studioDrafts = new DraftKind<StudioArgs>("studio", { startsSomething: true });

export const studioWork = new KeptState<StudioWork>({
  itemId: null,
  cartridgeId: studioDrafts.findUnsaved()?.object ?? "",
  pictures: {},
});

/** Identifies the prompt field, so that "Undo" can restore an earlier prompt. */
export const PICTURE_PROMPT = "studio: prompt";

/** Chooses a cartridge and fills in its form. "Undo" brings back the prompt that was there before. */
export function openStudioWork(cartridgeId: string, args: StudioArgs): void {
  const entry = studioDrafts.entryOf(cartridgeId);
  const waiting = entry.edits.typed.prompt ?? "";
  chooseCartridge(cartridgeId);
  if (waiting.trim() && waiting !== args.prompt) keepEarlier(PICTURE_PROMPT, waiting);
  entry.change(args);
}

export function chooseCartridge(cartridgeId: string): void {
  studioWork.change({ itemId: null, cartridgeId, pictures: {} });
  forgetRewriting(PICTURE_PROMPT);
}

export function choosePicture(name: string, picture: Picture | undefined): void {
  studioWork.change({ pictures: { ...studioWork.get().pictures, [name]: picture } });
}

export const GENERATE = "studio: generate";

/**
 * Has the studio make an asset. It costs money, so it belongs to an item in Recent work and isn't lost if the dialog
 * closes.
 */
export function generateAsset({ id, label, outExt = "" }: Cartridge, typed: StudioArgs): Promise<unknown> {
  return runOnceAtATime(GENERATE, async () => {
    const { pictures } = studioWork.get();
    const end = studioDrafts.entryOf(id).awaitStart();
    const chosen = Object.entries(pictures).filter(([, picture]) => picture?.url);
    const urls = Object.fromEntries(chosen.map(([name, picture]) => [name, picture?.url ?? ""]));
    const names = Object.fromEntries(chosen.map(([name, picture]) => [name, picture?.filename ?? ""]));
    const request = { cartridgeId: id, label, outExt, args: { ...typed, ...urls }, pictures: names };
    try {
      const { itemId } = await server.coworker.generateAsset.mutate(request, longCall);
      await refreshCowork();
      if (studioWork.get().pictures === pictures) studioWork.change({ pictures: {} });
      if (end()) forgetRewriting(PICTURE_PROMPT);
      if (studioWork.get().cartridgeId === id) studioWork.change({ itemId });
    } catch (error) {
      showToast(errorSentence(error), "error");
    }
  });
}

/** Fills the form with the request of a failed job. If the request can't be read, tells the user and returns false. */
export async function askAgain(item: CoworkItem): Promise<boolean> {
  const asked = await readAsked(item);
  if (!asked) return false;
  const { cartridgeId, args, pictures } = asked.request;
  openStudioWork(textOf(cartridgeId) || "image", textsOf(args));
  const names = Object.entries(textsOf(pictures));
  studioWork.change({
    pictures: Object.fromEntries(names.map(([name, filename]) => [name, { filename, url: "" }])),
  });
  return true;
}

function textsOf(record: unknown): Record<string, string> {
  const entries = isObject(record) ? Object.entries(record) : [];
  return Object.fromEntries(entries.map(([name, text]) => [name, textOf(text)]));
}

export function returnToForm(): void {
  studioWork.change({ itemId: null });
}
