import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import type { Draft } from "../../kit/forms/use-draft.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/** Where a site's source lies: among the designs that the organization keeps together, or by itself. */
export type SourceKind = "monorepo" | "own-repo";

export const EMPTY_REGISTRATION = {
  client: "",
  title: "",
  design: "",
  liveUrl: "",
  repo: "",
  repoPath: ".",
};
export type Registration = typeof EMPTY_REGISTRATION;

/** A form for each kind of source. */
export const registrationDrafts = new DraftKind<Registration>("register-site", { startsSomething: true });

const REGISTER = "register a site";

export const useIsRegistering = () => useIsUnderWay(REGISTER);

export function isComplete(kind: SourceKind, fields: Registration): boolean {
  const needed =
    kind === "own-repo" ? [fields.repo, fields.repoPath] : [fields.client, fields.title, fields.design];
  return needed.every((text) => text.trim() !== "");
}

/** Whether the form can go. Tells failures itself, and keeps what is typed for another try. */
export async function registerSite(kind: SourceKind, draft: Draft<Registration>): Promise<boolean> {
  const isDone = await onceAtATime(REGISTER, async () => {
    try {
      await draft.save(async () => showToast(await send(kind, draft.value), "success"));
    } catch (error) {
      showToast(errorSentence(error), "error");
      return false;
    }
    void pageCache.coworker.listDeployedSites.invalidate();
    // The next one may have been begun meanwhile.
    return !registrationDrafts.entryOf(kind).isUnsaved;
  });
  return isDone ?? false;
}

/** Ends with what to tell. */
async function send(kind: SourceKind, registration: Registration): Promise<string> {
  if (kind === "own-repo") {
    const own = { repo: registration.repo.trim(), repoPath: registration.repoPath.trim() };
    const { action, name, status } = await server.dnaGit.registerOwnRepoSite.mutate(own, longCall);
    return `${action === "updated" ? "Updated" : "Registered"} ${name} (${status})`;
  }
  const liveUrl = registration.liveUrl.trim();
  const shared = {
    client: registration.client.trim(),
    title: registration.title.trim(),
    design: registration.design.trim(),
    ...(liveUrl && { liveUrl }),
  };
  const { repo, repoPath } = await server.dnaGit.registerSite.mutate(shared, longCall);
  return `Registered in ${repo} at ${repoPath}`;
}
