import { errorSentence } from "../../kit/error-sentence.js";
import { longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";

/** Where a site's source lies: among the designs that the organization keeps together, or by itself. */
export type SourceKind = "monorepo" | "own-repo";

const EMPTY = { client: "", title: "", design: "", liveUrl: "", repo: "", repoPath: "." };
export type Registration = typeof EMPTY & { kind: SourceKind };

/** For the life of the page, until the site is registered. */
const typed = new KeptState<Registration>({ ...EMPTY, kind: "monorepo" });

const REGISTER = "register a site";

export const useRegistration = () => useKeptState(typed, (registration) => registration);
export const useIsRegistering = () => useIsUnderWay(REGISTER);
export const changeRegistration = (change: Partial<Registration>) => typed.change(change);
/** The other form starts empty. */
export const chooseSourceKind = (kind: SourceKind) => typed.change({ ...EMPTY, kind });

export function isComplete({ kind, ...fields }: Registration): boolean {
  const needed =
    kind === "own-repo" ? [fields.repo, fields.repoPath] : [fields.client, fields.title, fields.design];
  return needed.every((text) => text.trim() !== "");
}

/** Whether the form can go. Tells failures itself, and keeps what is typed for another try. */
export async function registerSite(): Promise<boolean> {
  const isDone = await onceAtATime(REGISTER, async () => {
    const registration = typed.get();
    try {
      showToast(await send(registration), "success");
    } catch (error) {
      showToast(errorSentence(error), "error");
      return false;
    }
    void pageCache.coworker.listDeployedSites.invalidate();
    // The next one may have been begun meanwhile.
    if (typed.get() !== registration) return false;
    typed.change(EMPTY);
    return true;
  });
  return isDone ?? false;
}

/** Ends with what to tell. */
async function send(registration: Registration): Promise<string> {
  if (registration.kind === "own-repo") {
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
