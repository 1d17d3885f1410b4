/*
 * Keeps the draft of a new review link outside the form and creates the link on the server.
 * `useNewLink` gives the form the draft, the last failure and whether a creation is running.
 * `createLink` checks the draft, saves it through `send`, records a failure if there is one, and
 * then reads the list of sites again.
 */
import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { useDraft, useTypedField } from "../../kit/forms/use-draft.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { refreshSites } from "./link-changes.js";
import { projectNameOf } from "./site-rules.js";

interface NewLink {
  url: string;
  name: string;
  isNewProject: boolean;
  /** The name of a new project. It is taken from the address until the user types one. */
  projectName: string;
  projectId: string;
}

const EMPTY: NewLink = { url: "", name: "", isNewProject: false, projectName: "", projectId: "" };

const drafts = new DraftKind<NewLink>("review-link", { startsSomething: true });
/**
 * Uses the same key as `useDraft` below, so the form and the save work on the same draft.
 */
const entry = drafts.entryOf("");
/**
 * Lives in the module rather than in the form, so a failure that arrives after the form is gone
 * can still be shown later.
 */
const failed = new KeptState<{ failure: string | null }>({ failure: null });

/**
 * The address is read before the draft, because the default project name is derived from it.
 */
export function useNewLink() {
  const url = useTypedField(entry, "url") ?? "";
  const draft = useDraft(drafts, "", { ...EMPTY, projectName: projectNameOf(url) });
  const failure = useKeptState(failed, (state) => state.failure);
  return { draft, failure, isBusy: useIsUnderWay(CREATING) };
}

/**
 * Only the field for the chosen kind of project counts. With an address, `isNewProject` false and
 * no `projectId`, the link is incomplete even if a project name was typed. Spaces alone don't
 * count as a value.
 */
export function isComplete({ url, isNewProject, projectName, projectId }: NewLink): boolean {
  return url.trim() !== "" && (isNewProject ? projectName : projectId).trim() !== "";
}

const CREATING = "create review link";

/**
 * Returns at once. The old failure is cleared when the work starts, so the form doesn't show it
 * beside a new attempt.
 */
export function createLink(link: NewLink): void {
  if (!isComplete(link)) return;
  void runOnceAtATime(CREATING, async () => {
    failed.change({ failure: null });
    try {
      await entry.save(() => send(link));
    } catch (error) {
      failed.change({ failure: errorSentence(error, "Couldn't create the link") });
    }
    // Read the list again even after a failure, because the team cloud may have created the link.
    await refreshSites();
  });
}

/**
 * Doesn't catch errors: a rejected request passes through `entry.save` to the catch in
 * `createLink`, and no success notice is shown.
 */
async function send({ url, name, isNewProject, projectName, projectId }: NewLink): Promise<void> {
  const newProjectName = projectName.trim();
  // The input carries either `newProjectName` or `projectSlug`, never both.
  const project = isNewProject ? { newProjectName } : { projectSlug: projectId };
  const input = { url: url.trim(), name: name.trim(), ...project };
  const { projectRegistered, project_slug: slug } = await server.reviewSites.create.mutate(input, longCall);
  if (isNewProject) void pageCache.project.list.invalidate();
  if (!isNewProject) showToast("Review link created.", "success");
  else if (projectRegistered) showToast(`Review link and project ${newProjectName} created.`, "success");
  else {
    const sentence = `Review link and project created, but the project could not be added to this computer. Join ${slug} from All Projects.`;
    showToast(sentence, "warn");
  }
}
