import { skipToken } from "@tanstack/react-query";
import { DraftKind } from "../../kit/forms/drafts.js";
import { type Draft, useDraft, useTypedField } from "../../kit/forms/use-draft.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { runOnceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { startWork } from "../start-work.js";
import {
  type BriefFields,
  briefOfFields,
  fieldsOfBrief,
  intakeOf,
  type PlanBrief,
  withProfile,
} from "./plan-brief.js";

const drafts = new DraftKind<BriefFields>("marketing-plan", { startsSomething: true });

const startName = (briefKey: string) => `marketing plan ${briefKey}`;

export interface KeptBrief {
  brief: PlanBrief;
  draft: Draft<BriefFields>;
  /** Returns whether an agent has started to write the plan. If not, tells the user why. */
  start: () => Promise<boolean>;
  isStarting: boolean;
}

/**
 * Returns a new brief, or that of an item whose plan is requested again. If the business name or the audience is empty,
 * it comes from the chosen client's profile. `briefKey` is the item's id, or "new".
 */
export function useKeptBrief(briefKey: string, initial: PlanBrief): KeptBrief {
  const clientSlug = useTypedField(drafts.entryOf(briefKey), "clientSlug") ?? initial.texts.clientSlug;
  const profile = rpc.brand.get.useQuery(clientSlug ? { clientSlug } : skipToken, cloudRead).data;
  const draft = useDraft(drafts, briefKey, fieldsOfBrief(profile ? withProfile(initial, profile) : initial));
  const brief = briefOfFields(draft.value);
  return {
    brief,
    draft,
    isStarting: useIsUnderWay(startName(briefKey)),
    async start() {
      const isStarted = await runOnceAtATime(startName(briefKey), () =>
        startWork({
          form: draft,
          begin: () => server.coworker.runMarketingPlan.mutate(intakeOf(brief), longCall),
          startedText:
            "Marketing plan started. It is running in the background and will appear in Recent Work.",
          failureText: "Couldn't start the plan",
        }),
      );
      return isStarted ?? false;
    },
  };
}
