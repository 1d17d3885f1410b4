import { longCall, server } from "../../kit/rpc.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import { onceAtATime, useIsUnderWay } from "../../shell/under-way.js";
import { knownBrand } from "../known-brand.js";
import { startWork } from "../start-work.js";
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
      const profile = await knownBrand(clientSlug);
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

function startPlan(brief: PlanBrief): Promise<boolean> {
  return startWork({
    begin: () => server.coworker.runMarketingPlan.mutate(intakeOf(brief), longCall),
    startedText: "Marketing plan started. It is running in the background and will appear in Recent Work.",
    failureText: "Couldn't start the plan",
  });
}
