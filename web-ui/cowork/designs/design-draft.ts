import { skipToken } from "@tanstack/react-query";
import { MAX_PROJECT_NAME } from "../../../common/field-limits.js";
import { errorSentence } from "../../kit/error-sentence.js";
import type { DraftEntry } from "../../kit/forms/draft-entry.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft, useTypedField } from "../../kit/forms/use-draft.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import type { CoworkItem } from "../../shell/cowork/cowork-items.js";
import type { DriveFile } from "../../shell/pickers/drive-folder.js";
import { useClientName } from "../../shell/publish/use-client-options.js";
import { reportKeptText } from "../../shell/rewriting.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { startWork } from "../start-work.js";
import {
  betterTexts,
  competitorsOf,
  designOfProfile,
  designOfRequest,
  EMPTY_DESIGN,
  isBrief,
  type NewDesign,
  requestOf,
  takenExample,
} from "./new-design.js";
import { uploadDesignExample } from "./upload-example.js";

const drafts = new DraftKind<NewDesign>("new-design", { startsSomething: true });

/** The form for a new design, or for one that failed to start. Keeps its content when the dialog closes. */
export class DesignForm {
  readonly entry: DraftEntry<NewDesign>;
  /** Counts the briefs, so that a file uploaded for a discarded brief doesn't get into the next one. */
  private brief = 0;

  constructor(readonly designKey: string) {
    this.entry = drafts.entryOf(designKey);
  }

  readonly change = (part: Partial<NewDesign>): void => this.entry.change(part);

  readonly discard = (): void => {
    this.brief += 1;
    this.entry.discard();
  };

  nameOf(work: "upload" | "enhance" | "start"): string {
    return `new design: ${work} ${this.designKey}`;
  }

  takeExample(file: File): Promise<unknown> {
    return runOnceAtATime(this.nameOf("upload"), async () => {
      const answer = this.answerLater();
      try {
        const example = await uploadDesignExample(file);
        answer(takenExample(example));
        showToast(isBrief(example) ? "Discovery brief uploaded" : "Example uploaded", "success");
      } catch (error) {
        showToast(errorSentence(error, "Upload failed"), "error");
      }
    });
  }

  /** Uploads a file from Google Drive. Throws if that fails, because the list of Drive files shows the error itself. */
  async takeDriveFile({ id, name, mimeType }: DriveFile): Promise<void> {
    const answer = this.answerLater();
    const example = await server.drive.toUpload.mutate({ id, name, mimeType }, longCall);
    answer(takenExample(example));
    showToast(`${example.filename} taken from Drive`, "success");
  }

  /** Has an agent improve the brand's texts. Texts that the user changes in the meantime stay. */
  enhanceTexts(design: NewDesign): Promise<unknown> {
    return runOnceAtATime(this.nameOf("enhance"), async () => {
      const answer = this.answerLater();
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
        if (taken.length > 0) this.change({ before });
        else reportKeptText();
      } catch (error) {
        showToast(errorSentence(error, "Couldn't enhance the design brief"), "error");
      }
    });
  }

  /**
   * Has an agent create the design. Returns whether the agent has started. If not, tells the user why, and keeps the
   * brief for another try.
   */
  async start(design: NewDesign): Promise<boolean> {
    const isStarted = await runOnceAtATime(this.nameOf("start"), () =>
      startWork({
        form: this.entry,
        onEmptied: () => {
          this.brief += 1;
        },
        async begin() {
          const { status, error } = await server.coworker.runDna.mutate(requestOf(design), longCall);
          if (status === "failed") throw new Error(error);
        },
        startedText: "Design started. Open it in Recent Work to watch.",
        failureText: "Couldn't start the design",
      }),
    );
    return isStarted ?? false;
  }

  /**
   * Call this before asking for something that takes a while. The returned function fills the answer into the form, and
   * returns the names of the fields that changed.
   */
  private answerLater(): (answer: Partial<NewDesign>) => (keyof NewDesign)[] {
    const asked = this.brief;
    const answer = this.entry.awaitAnswer();
    return (part) => (asked === this.brief ? answer(part) : []);
  }
}

const forms = new Map<string, DesignForm>();

function formAt(designKey: string): DesignForm {
  const form = forms.get(designKey) ?? new DesignForm(designKey);
  forms.set(designKey, form);
  return form;
}

/**
 * Returns the form for a new design, or for `item`, a design that failed to start. Fields that the user hasn't typed in
 * follow the chosen client's profile.
 */
export function useDesignForm(item: CoworkItem | undefined) {
  const form = formAt(item?.id ?? "");
  const clientSlug = useTypedField(form.entry, "clientSlug");
  const profile = rpc.brand.get.useQuery(clientSlug ? { clientSlug } : skipToken, cloudRead).data;
  const known = profile ? designOfProfile(profile) : EMPTY_DESIGN;
  const clientName = useClientName(clientSlug ?? "");
  const projectName = known.projectName || clientName.slice(0, MAX_PROJECT_NAME);
  const kept = useDraft(drafts, form.designKey, {
    ...known,
    projectName,
    ...(item && designOfRequest(item.input)),
  });
  const draft: Draft<NewDesign> = { ...kept, discard: form.discard };
  return {
    form,
    draft,
    design: draft.value,
    isUploading: useIsUnderWay(form.nameOf("upload")),
    isEnhancing: useIsUnderWay(form.nameOf("enhance")),
    isStarting: useIsUnderWay(form.nameOf("start")),
  };
}
