import { listed } from "../../../common/listed.js";
import type { AppConfig } from "../../../common/records/config.js";
import type { ProjectMeta } from "../../../common/records/project.js";
import { teamworkFlags } from "../../../common/teamwork-flags.js";
import {
  TIME_DESTINATIONS,
  TIME_TRACKERS,
  type TimeDestination,
  TRACKER_SETTINGS,
} from "../../../common/time/trackers.js";
import { type CloudSettings, platformCloudConfig } from "../../store/cloud/platform-cloud-config.js";
import { readStateFile } from "../../store/json-file.js";
import { getConfigPath } from "../../store/paths.js";
import { type MarrowbyCredentials, marrowbyCredentials } from "../../store/tokens/marrowby.js";
import { mintedTokensKnown } from "../../store/tokens/minted-tokens.js";
import { type Priority, TRACKERS } from "./trackers.js";

export type StoredConfig = Partial<AppConfig>;

/** Reads the saved configuration, because the server's own copy may not have these settings yet. */
export async function readTimeConfig(): Promise<{ stored: StoredConfig; isUnreadable: boolean }> {
  try {
    return { stored: (await readStateFile<StoredConfig>(getConfigPath())).value ?? {}, isUnreadable: false };
  } catch {
    return { stored: {}, isUnreadable: true };
  }
}

/** Returns the trackers that are set up. */
export function configuredTimeDestinations(
  stored: StoredConfig,
  marrowby: MarrowbyCredentials | null = marrowbyCredentials(stored),
): TimeDestination[] {
  return TIME_DESTINATIONS.filter((name) => TRACKERS[name].isSetUp(stored, marrowby));
}

/** The tracker that gets the user's time: the only one that is set up, or else the one that the user chose. */
export interface GlobalDestination {
  destination: TimeDestination | null;
  available: TimeDestination[];
  /** What the user has to do if `destination` is null. Otherwise empty. */
  note: string;
}

export function globalTimeDestination(
  { timeDestination: chosen }: StoredConfig,
  available: TimeDestination[],
): GlobalDestination {
  const [only, ...others] = available;
  if (!only) {
    const names = new Intl.ListFormat("en-GB", { type: "disjunction" }).format(Object.values(TIME_TRACKERS));
    const note = `No time tracker is set up. Add ${names} ${TRACKER_SETTINGS} before logging time.`;
    return { destination: null, available, note };
  }
  if (others.length === 0) return { destination: only, available, note: "" };
  const destination = available.find((name) => name === chosen) ?? null;
  if (destination) return { destination, available, note: "" };
  const names = listed(available.map((name) => TIME_TRACKERS[name]));
  const all = others.length === 1 ? `Both ${names} are set up.` : `${names} are all set up.`;
  return {
    destination,
    available,
    note: `${all} Choose which one receives your time ${TRACKER_SETTINGS}.`,
  };
}

/** Call this when the user disconnects a tracker, because it can't be the chosen one any more. */
export function forgetDestination(config: AppConfig, tracker: TimeDestination): void {
  if (config.timeDestination === tracker) delete config.timeDestination;
}

/** Where the time of each kind of card goes. */
export interface TimeRoutes {
  /** For cards with a Marrowby ticket, or on a board that is linked to Marrowby. */
  marrowby: TimeDestination | null;
  /** For cards on a board that logs time to Teamwork. */
  teamwork: TimeDestination | null;
  others: TimeDestination | null;
}

export function timeRoutes({ destination, available }: Omit<GlobalDestination, "note">): TimeRoutes {
  const route = (board: { marrowbyLinked?: boolean; teamworkTimeLogging?: boolean }) => {
    const facts = { marrowbyLinked: false, teamworkTimeLogging: false, ...board };
    return chooseTimeDestination(
      { available, globalDestination: destination, ...facts },
      { hasTicket: false },
    );
  };
  return {
    marrowby: route({ marrowbyLinked: true }),
    teamwork: route({ teamworkTimeLogging: true }),
    others: route({}),
  };
}

/** Everything that decides which tracker gets the time of a project's cards. */
export interface TimeDestinationFacts {
  available: TimeDestination[];
  globalDestination: TimeDestination | null;
  /** What the user has to do if `globalDestination` is null. Otherwise empty. */
  note: string;
  /** Whether the board belongs to a Marrowby project. */
  marrowbyLinked: boolean;
  teamworkTimeLogging: boolean;
  /** The tracker that may own the board's hours, and why we can't tell. Null if we can. */
  unclear: { tracker: TimeDestination; reason: string } | null;
}

interface FactSources {
  slug: string;
  project: ProjectMeta | null;
  config: Pick<AppConfig, "cloud">;
  stored: StoredConfig;
  marrowby?: MarrowbyCredentials | null;
  linkLimitMs?: number;
  signal?: AbortSignal;
}

export async function timeDestinationFacts(sources: FactSources): Promise<TimeDestinationFacts> {
  const { slug, project, config, stored, linkLimitMs, signal } = sources;
  const { marrowby = marrowbyCredentials(stored) } = sources;
  const available = configuredTimeDestinations(stored, marrowby);
  const { destination: globalDestination, note } = globalTimeDestination(stored, available);
  const link = marrowby
    ? await readLink(platformCloudConfig(config), slug, { timeoutMs: linkLimitMs, signal })
    : { isLinked: false, unknown: mintedTokensKnown() ? null : TOKEN_NOT_READ };
  return {
    available,
    globalDestination,
    note,
    marrowbyLinked: link.isLinked,
    teamworkTimeLogging: project !== null && teamworkFlags(project).timeLogging,
    unclear: link.unknown === null ? null : { tracker: "marrowby", reason: link.unknown },
  };
}

const TOKEN_NOT_READ = "this machine's Marrowby sign-in token was not read yet";

async function readLink(
  cloud: CloudSettings | null,
  slug: string,
  options: { timeoutMs: number | undefined; signal: AbortSignal | undefined },
): Promise<{ isLinked: boolean; unknown: string | null }> {
  const { linkedProjectKey, readProjectLinkResult } = await import("../tickets/project-link.js");
  const read = await readProjectLinkResult(cloud, slug, options);
  if (read.state === "unreadable") {
    const unknown = `the project's Marrowby link could not be read from Voxbury (${read.reason})`;
    return { isLinked: false, unknown };
  }
  return { isLinked: read.state === "linked" && linkedProjectKey(read.link) !== null, unknown: null };
}

/**
 * Returns the tracker that gets a card's time. Null if none does. Texts on the screen that name this tracker must call
 * this too, so that they are right.
 */
export function chooseTimeDestination(
  facts: Omit<TimeDestinationFacts, "note" | "unclear">,
  { hasTicket }: { hasTicket: boolean },
): TimeDestination | null {
  const { available, globalDestination } = facts;
  const withPriority = (priority: Priority) =>
    available.filter((name) => TRACKERS[name].priority({ ...facts, hasTicket }) === priority);
  const isChosen = (name: TimeDestination) => name === globalDestination;
  const preferred = withPriority("preferred");
  const [destination = null] = [
    ...withPriority("always"),
    ...preferred.filter(isChosen),
    ...preferred,
    ...withPriority("if chosen").filter(isChosen),
  ];
  return destination;
}

export function isAutoLogOn({ timeAutoLog }: StoredConfig, slug: string): boolean {
  const projects: unknown = timeAutoLog;
  return typeof projects === "object" && projects !== null && Object.hasOwn(projects, slug)
    ? Reflect.get(projects, slug) === true
    : false;
}
