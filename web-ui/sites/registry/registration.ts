import { errorSentence } from "../../kit/error-sentence.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import type { Draft } from "../../kit/forms/use-draft.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/** Where a site's source is: in the organization's shared repository of designs, or in one of its own. */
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

/** The unsent forms, by kind of source. */
export const registrationDrafts = new DraftKind<Registration>("register-site", { startsSomething: true });

const REGISTER = "register a site";

export const useIsRegistering = () => useIsUnderWay(REGISTER);

export function isComplete(kind: SourceKind, fields: Registration): boolean {
  const needed =
    kind === "own-repo" ? [fields.repo, fields.repoPath] : [fields.client, fields.title, fields.design];
  return needed.every((text) => text.trim() !== "");
}

/**
 * Registers a site, and returns whether to close the form. If registering fails, shows the error and keeps what the
 * user typed.
 */
export async function registerSite(kind: SourceKind, draft: Draft<Registration>): Promise<boolean> {
  const isDone = await runOnceAtATime(REGISTER, async () => {
    try {
      await draft.save(async () => showToast(await send(kind, draft.value), "success"));
    } catch (error) {
      showToast(errorSentence(error), "error");
      return false;
    }
    void pageCache.coworker.listDeployedSites.invalidate();
    // Keep the form open if the user has started with the next site in the meantime.
    return !registrationDrafts.entryOf(kind).isUnsaved;
  });
  return isDone ?? false;
}

/** Registers the site, and returns the text for the notice. */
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
