import type { TimeDestination } from "../../../common/time/trackers.js";
import type { AgentsContext } from "../../agents/context.js";
import { updateConfig } from "../../store/config.js";
import {
  chooseTimeDestination,
  configuredTimeDestinations,
  type GlobalDestination,
  globalTimeDestination,
  isAutoLogOn,
  readTimeConfig,
  type TimeRoutes,
  timeDestinationFacts,
  timeRoutes,
} from "./time-settings.js";
import { TRACKERS } from "./trackers.js";

/** Short, because completing a card waits for this. */
const LINK_LIMIT_MS = 2_500;

/** The tracker that gets a card's time. */
export interface CardTimeDestination {
  destination: TimeDestination | null;
  /** Whether the time is logged automatically when the card is completed. */
  auto: boolean;
  /** Set if the user has to log time for this tracker by hand. */
  isByHand?: true;
}

export interface TimeDestinations {
  /** For cards with a Marrowby ticket. */
  withTicket: CardTimeDestination;
  withoutTicket: CardTimeDestination;
  autoLog: boolean;
  configUnreadable: boolean;
  /** Why we can't tell whether time goes to Marrowby. Null if we can. */
  marrowbyUnknown: string | null;
}

type Context = Pick<AgentsContext, "registry" | "config">;

export async function cardDestinations(ctx: Context, { slug }: { slug: string }): Promise<TimeDestinations> {
  const { stored, isUnreadable } = await readTimeConfig();
  const project = await ctx.registry.get(slug);
  const facts = await timeDestinationFacts({
    slug,
    project,
    config: ctx.config,
    stored,
    linkLimitMs: LINK_LIMIT_MS,
  });
  const autoLog = isAutoLogOn(stored, slug);
  const forCard = (hasTicket: boolean): CardTimeDestination => {
    const destination = chooseTimeDestination(facts, { hasTicket });
    if (!destination) return { destination, auto: false };
    return TRACKERS[destination].logDoneCard
      ? { destination, auto: autoLog }
      : { destination, auto: false, isByHand: true };
  };
  return {
    withTicket: forCard(true),
    withoutTicket: forCard(false),
    autoLog,
    configUnreadable: isUnreadable,
    marrowbyUnknown: facts.unclear?.reason ?? null,
  };
}

export async function destination(): Promise<GlobalDestination & { routes: TimeRoutes }> {
  const { stored } = await readTimeConfig();
  const chosen = globalTimeDestination(stored, configuredTimeDestinations(stored));
  return { ...chosen, routes: timeRoutes(chosen) };
}

/** Saves the tracker that the user chose. If it isn't set up yet, the choice counts as soon as it is. */
export async function setDestination(choice: {
  destination: TimeDestination;
}): ReturnType<typeof destination> {
  await updateConfig((config) => {
    config.timeDestination = choice.destination;
  });
  return destination();
}

export async function setAutoLog({
  slug,
  enabled,
}: {
  slug: string;
  enabled: boolean;
}): Promise<{ autoLog: boolean }> {
  await updateConfig((config) => {
    const { [slug]: _, ...others } = config.timeAutoLog ?? {};
    config.timeAutoLog = enabled ? { ...others, [slug]: true } : others;
  });
  return { autoLog: enabled };
}
