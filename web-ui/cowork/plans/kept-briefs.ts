import { errorSentence } from "../../kit/error-sentence.js";
import { cloudRead, longCall, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { refreshCowork } from "../../shell/cowork/cowork-items.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { pageCache } from "../../shell/page-cache.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { intakeOf, type PlanBrief, withProfile } from "./plan-brief.js";

/** For the life of the page, until the plan has begun or the user gives it up: it takes a while to fill in. */
const briefs = new KeptState<Record<string, PlanBrief | undefined>>({});

const startName = (place: string) => `marketing plan ${place}`;

export interface KeptBrief {
  brief: PlanBrief;
  change: (change: Partial<PlanBrief>) => void;
  chooseClient: (slug: string) => void;
  /** Whether the plan is being written now. Tells failures itself. */
  start: () => Promise<boolean>;
  isStarting: boolean;
  drop: () => void;
}

/** The brief at a place: a new one, or that of an item whose plan is asked for again. */
export function useKeptBrief(place: string, initial: PlanBrief): KeptBrief {
  const brief = useKeptState(briefs, (all) => all[place]) ?? initial;
  const isStarting = useIsUnderWay(startName(place));
  const now = () => briefs.get()[place] ?? initial;
  const keep = (next: PlanBrief) => briefs.change({ [place]: next });
  const drop = () => briefs.change({ [place]: undefined });
  return {
    brief,
    isStarting,
    drop,
    change: (change) => keep({ ...now(), ...change }),
    async chooseClient(clientSlug) {
      keep({ ...now(), texts: { ...now().texts, clientSlug } });
      if (!clientSlug) return;
      const asked = { trpc: longCall, retry: cloudRead.retry };
      const profile = await pageCache.brand.get.fetch({ clientSlug }, asked).catch(() => null);
      // By now the user may have chosen another one, or given the brief up.
      const current = briefs.get()[place];
      if (profile && current?.texts.clientSlug === clientSlug) keep(withProfile(current, profile));
    },
    async start() {
      const isStarted = await onceAtATime(startName(place), () => startPlan(brief));
      if (isStarted && now() === brief) drop();
      return isStarted ?? false;
    },
  };
}

async function startPlan(brief: PlanBrief): Promise<boolean> {
  try {
    await server.coworker.runMarketingPlan.mutate(intakeOf(brief), longCall);
  } catch (error) {
    showToast(errorSentence(error, "Couldn't start the plan"), "error");
    return false;
  }
  void refreshCowork();
  showToast(
    "Marketing plan started. It is running in the background and will appear in Recent Work.",
    "success",
  );
  return true;
}
