import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { refreshSites } from "./link-changes.js";
import { projectNameOf } from "./site-rules.js";

interface NewLink {
  url: string;
  name: string;
  isNewProject: boolean;
  /** Null as long as it follows the address. */
  typedProjectName: string | null;
  projectId: string;
  failure: string | null;
}

const EMPTY: NewLink = {
  ...{ url: "", name: "", isNewProject: false, typedProjectName: null, projectId: "", failure: null },
};

/** What is typed stays when the user looks elsewhere. */
const newLink = new KeptState<NewLink>(EMPTY);

export const changeNewLink = newLink.change;

export function useNewLink() {
  const link = useKeptState(newLink, (state) => state);
  return { ...link, projectName: projectNameIn(link), isBusy: useIsUnderWay(CREATING) };
}

const projectNameIn = ({ typedProjectName, url }: NewLink) => typedProjectName ?? projectNameOf(url);

export function isComplete(link: NewLink): boolean {
  const project = link.isNewProject ? projectNameIn(link) : link.projectId;
  return link.url.trim() !== "" && project.trim() !== "";
}

const CREATING = "create review link";

export function createLink(): void {
  const link = newLink.get();
  if (!isComplete(link)) return;
  void onceAtATime(CREATING, async () => {
    newLink.change({ failure: null });
    const projectName = projectNameIn(link).trim();
    const project = link.isNewProject ? { newProjectName: projectName } : { projectSlug: link.projectId };
    try {
      const input = { url: link.url.trim(), name: link.name.trim(), ...project };
      const { projectRegistered, project_slug: slug } = await server.reviewSites.create.mutate(
        input,
        longCall,
      );
      if (link.isNewProject) void pageCache.project.list.invalidate();
      if (!link.isNewProject) showToast("Review link created.", "success");
      else if (projectRegistered) showToast(`Review link and project ${projectName} created.`, "success");
      else {
        const sentence = `Review link and project created, but the project could not be added to this computer. Join ${slug} from All Projects.`;
        showToast(sentence, "warn");
      }
      newLink.change(EMPTY);
    } catch (error) {
      newLink.change({ failure: errorSentence(error, "Couldn't create the link") });
    }
    // After a failure too: the team cloud may have made it.
    await refreshSites();
  });
}
