import { useState } from "react";
import { errorSentence } from "../../kit/error-sentence.js";
import { type RpcOutputs, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { useIsShown } from "../../kit/use-is-shown.js";
import { openNewCard } from "../../shell/window-events.js";
import type { OpenBlueprint } from "../model/open-blueprint.js";

/** The project for a card that builds the system drawn in a Lab, or the reason why there is none. */
export type BuildTarget = RpcOutputs["blueprint"]["buildTarget"];
type ProjectTarget = Extract<BuildTarget, { kind: "project" }>;

export function openBuildForm({ project, title, prompt }: ProjectTarget): void {
  openNewCard(project.slug, { title, prompt, isolation: "worktree" });
}

/**
 * Returns a function that opens the form for a card that builds the system drawn in a Lab. If that isn't possible,
 * `target` says why.
 */
export function useBuild(lab: OpenBlueprint) {
  const [target, setTarget] = useState<BuildTarget | null>(null);
  const [isBusy, setBusy] = useState(false);
  const isShown = useIsShown();
  const check = async () => {
    setBusy(true);
    try {
      // Save first, because the agent builds from the stored boards.
      if (!(await lab.store())) return;
      const found = await lab.request(
        () => server.blueprint.buildTarget.mutate({ blueprintId: lab.id }),
        () => null,
      );
      const isFree = found.kind === "project" && !found.openBuildCard;
      setTarget(isFree ? null : found);
      if (isFree && isShown()) openBuildForm(found);
    } catch (error) {
      showToast(errorSentence(error), "error");
    } finally {
      setBusy(false);
    }
  };
  return { target, isBusy, check, close: () => setTarget(null) };
}
