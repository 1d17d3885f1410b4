import { skipToken } from "@tanstack/react-query";
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft, useTypedField } from "../../kit/forms/use-draft.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import type { DriveFile } from "../../shell/pickers/drive-folder.js";
import { tellKeptText } from "../../shell/rewriting.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { startWork } from "../start-work.js";
import {
  betterTexts,
  competitorsOf,
  designOfProfile,
  EMPTY_DESIGN,
  isBrief,
  type NewDesign,
  requestOf,
  takenExample,
} from "./new-design.js";
import { uploadDesignExample } from "./upload-example.js";

const drafts = new DraftKind<NewDesign>("new-design");
const entry = drafts.entryOf("");
/** Each brief has its number: what was uploaded for one that is gone is not for the next. */
let brief = 0;

const UPLOAD = "new design: upload";
const ENHANCE = "new design: enhance";
const START = "new design: start";

export const changeDesign = entry.change.bind(entry);

function dropDesign(): void {
  brief += 1;
  entry.discard();
}

/** What nobody has typed follows the profile of the client who is chosen. */
export function useDesignDraft() {
  const clientSlug = useTypedField(entry, "clientSlug");
  const profile = rpc.brand.get.useQuery(clientSlug ? { clientSlug } : skipToken, cloudRead).data;
  const kept = useDraft(drafts, "", profile ? designOfProfile(profile) : EMPTY_DESIGN);
  const draft: Draft<NewDesign> = { ...kept, discard: dropDesign };
  return {
    draft,
    design: draft.value,
    isUploading: useIsUnderWay(UPLOAD),
    isEnhancing: useIsUnderWay(ENHANCE),
    isStarting: useIsUnderWay(START),
  };
}

/** For an answer that takes a while. */
function answerLater(): (answer: Partial<NewDesign>) => (keyof NewDesign)[] {
  const asked = brief;
  const answer = entry.awaitAnswer();
  return (part) => (asked === brief ? answer(part) : []);
}

export function takeExample(file: File): Promise<unknown> {
  return onceAtATime(UPLOAD, async () => {
    const answer = answerLater();
    try {
      const example = await uploadDesignExample(file);
      answer(takenExample(example));
      showToast(isBrief(example) ? "Discovery brief uploaded" : "Example uploaded", "success");
    } catch (error) {
      showToast(errorSentence(error, "Upload failed"), "error");
    }
  });
}

/** Its failure is told by the list that the file was picked from. */
export async function takeDriveFile({ id, name, mimeType }: DriveFile): Promise<void> {
  const answer = answerLater();
  const example = await server.drive.toUpload.mutate({ id, name, mimeType }, longCall);
  answer(takenExample(example));
  showToast(`${example.filename} taken from Drive`, "success");
}

/** A text that was changed meanwhile stays. */
export function enhanceTexts(design: NewDesign): Promise<unknown> {
  return onceAtATime(ENHANCE, async () => {
    const answer = answerLater();
    const { buildType, domain, clientSlug } = design;
    const request = {
      buildType,
      domain: domain.trim() || undefined,
      brandDescription: design.brandDescription.trim(),
      brandVision: design.brandVision.trim(),
      competitors: competitorsOf(design),
      clientSlug: clientSlug || undefined,
    };
    try {
      const better = betterTexts(await server.brand.enhanceDesignBrief.mutate(request, longCall));
      const taken = answer(better);
      const before = Object.fromEntries(taken.map((name) => [name, design[name]]));
      if (taken.length > 0) changeDesign({ before });
      else tellKeptText();
    } catch (error) {
      showToast(errorSentence(error, "Couldn't enhance the design brief"), "error");
    }
  });
}

/** Whether an agent is at work. Tells failures itself, and keeps the brief for another try. */
export async function startDesign(design: NewDesign): Promise<boolean> {
  const isBegun = await onceAtATime(START, () =>
    startWork({
      form: entry,
      onEmptied: () => {
        brief += 1;
      },
      async begin() {
        const { status, error } = await server.coworker.runDna.mutate(requestOf(design), longCall);
        if (status === "failed") throw new Error(error);
      },
      startedText: "Design started. Open it in Recent Work to watch.",
      failureText: "Couldn't start the design",
    }),
  );
  return isBegun ?? false;
}
