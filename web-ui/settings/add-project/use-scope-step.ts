import { skipToken } from "@tanstack/react-query";
import { useRef } from "react";
import { confirmDialog } from "../../kit/dialog-queue.js";
import { useReadFailure } from "../../kit/read-failure.js";
import { longCall, type RpcOutputs, rpc } from "../../kit/rpc.js";
import { useKeptState } from "../../shell/kept-state.js";
import { dropScopeWork, type ReviewState, scopeWorkOf } from "../../shell/scope/scope-work.js";
import type { RegisteredProject } from "./use-brain-step.js";

export interface ScopeStepState {
  /** The project's scope in the team cloud. Undefined until it is loaded. Null if there is none. */
  scope: RpcOutputs["sow"]["get"]["scope"] | undefined;
  failure: string | null;
  isExtracting: boolean;
  /** The scope that was read from a document, for the user to review. */
  draft: ReviewState | null;
  text: string | null;
  /** Asks the user before unsaved work is lost, and then discards it. False if the user wants to stay. */
  confirmLoss(step: "Close" | "Skip"): Promise<boolean>;
}

const NO_PROJECT = "";

export function useScopeStep(project: RegisteredProject | null): ScopeStepState {
  const slug = project?.slug ?? NO_PROJECT;
  const query = rpc.sow.get.useQuery(project?.cloudSynced ? { slug } : skipToken, {
    retry: false,
    trpc: { ...longCall, abortOnUnmount: true },
  });
  const failure = useReadFailure(query);
  const { draft, step, text } = useKeptState(scopeWorkOf(slug), (work) => work);
  const isAsking = useRef(false);
  return {
    scope: query.data?.scope,
    failure,
    isExtracting: step !== null,
    draft,
    text: text?.text ?? null,
    async confirmLoss(verb) {
      if (step === null && !draft) return true;
      if (isAsking.current) return false;
      isAsking.current = true;
      const what = draft ? "The scope draft is not saved." : "Reading the scope document is not finished.";
      const isLost = await confirmDialog(`${what} ${verb} and lose it?`, {
        title: "Discard the scope draft?",
        confirmLabel: `${verb} and lose it`,
        danger: true,
      });
      isAsking.current = false;
      if (isLost) dropScopeWork(slug);
      return isLost;
    },
  };
}
