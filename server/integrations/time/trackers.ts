import { isObject } from "../../../common/json.js";
import type { ListedEntry, Sending } from "../../../common/time/time-log.js";
import type { TimeDestination } from "../../../common/time/trackers.js";
import { type MarrowbyCredentials, marrowbyCredentials } from "../../store/tokens/marrowby.js";
import { askTeamwork, fullName, getTeamworkConfig, readableAnswer } from "../teamwork/teamwork-client.js";
import { type DoneCard, logToMarrowby, logToTeamwork, type TimeAutoLogNeeds } from "./log-done-card.js";
import type { StoredConfig, TimeDestinationFacts } from "./time-settings.js";
import type { WorkSpan } from "./work-span.js";

/** What decides which tracker gets a card's hours. */
export interface TimedCardFacts extends Pick<TimeDestinationFacts, "marrowbyLinked" | "teamworkTimeLogging"> {
  hasTicket: boolean;
}

/**
 * "always": the tracker gets the card's hours, whatever the user chose in the settings. "preferred": it gets them unless
 * the user chose another preferred tracker. "if chosen": it gets them if the user chose it and no tracker is preferred.
 */
export type Priority = "always" | "preferred" | "if chosen" | "never";

/** All that the server needs to know about a time tracker. */
export interface Tracker {
  isSetUp(stored: StoredConfig, marrowby: MarrowbyCredentials | null): boolean;
  priority(card: TimedCardFacts): Priority;
  /** What the service calls the secret that the user saves. */
  secret: "key" | "token";
  /**
   * Returns the name of the user whom the saved key belongs to. Null if there is no key. If the service refuses the key,
   * this throws an error whose `status` is 401 or 403.
   */
  userName(stored: StoredConfig, limitMs: number): Promise<string | null>;
  /** Checks whether the service has an entry whose answer got lost. Throws if the service doesn't say. */
  hasEntry(entry: ListedEntry, stored: StoredConfig): Promise<boolean>;
  /** Whether the form for logging time also shows the comment that the agent wrote for the card's ticket. */
  showsComment?: true;
  /**
   * Logs the hours of a card in Done, and returns how many seconds the service has now. Must call `sending.onSend` first if
   * the service would take the same entry twice. Without this function, the user logs the hours by hand.
   */
  logDoneCard?(done: DoneCard, span: WorkSpan, sending: Sending, needs: TimeAutoLogNeeds): Promise<number>;
}

/** To add a tracker, start with its name in `TIME_DESTINATIONS`: the compiler then asks for its object here. */
export const TRACKERS: Record<TimeDestination, Tracker> = {
  teamwork: {
    isSetUp: ({ teamworkSiteUrl, teamworkApiKey }) => hasText(teamworkSiteUrl) && hasText(teamworkApiKey),
    // Without a Teamwork project for the board, Teamwork can't get the time, because each entry needs one.
    priority: ({ teamworkTimeLogging }) => (teamworkTimeLogging ? "preferred" : "never"),
    secret: "key",
    async userName(_, limitMs) {
      const site = await getTeamworkConfig();
      if (!site) return null;
      const { ok, status, text } = await askTeamwork(site, "me.json", { limitMs });
      if (!ok) throw Object.assign(new Error(`it answered ${status}`), { status });
      const { person } = readableAnswer(text);
      return isObject(person) ? fullName(person) : "";
    },
    async hasEntry(entry) {
      const { findTimelog } = await import("../teamwork/log-time.js");
      const site = await getTeamworkConfig();
      if (!site) throw new Error("Teamwork not configured");
      return (await findTimelog(site, entry)) !== null;
    },
    logDoneCard: logToTeamwork,
  },
  clockify: {
    isSetUp: ({ clockifyApiKey }) => hasText(clockifyApiKey),
    priority: ({ teamworkTimeLogging }) => (teamworkTimeLogging ? "preferred" : "if chosen"),
    secret: "key",
    async userName({ clockifyApiKey }, limitMs) {
      const apiKey = clockifyApiKey?.trim();
      if (!apiKey) return null;
      const { clockifyUser } = await import("./clockify.js");
      const { name, email } = await clockifyUser(apiKey, limitMs);
      return name || email || "";
    },
    async hasEntry(entry, { clockifyApiKey }) {
      const { findClockifyEntry } = await import("./clockify.js");
      return (await findClockifyEntry(clockifyApiKey?.trim() ?? "", entry)) !== null;
    },
  },
  marrowby: {
    isSetUp: (_, marrowby) => marrowby !== null,
    priority: ({ hasTicket, marrowbyLinked }) => (hasTicket || marrowbyLinked ? "always" : "if chosen"),
    secret: "token",
    async userName(stored) {
      const credentials = marrowbyCredentials(stored);
      if (!credentials) return null;
      const { createMarrowbyClient } = await import("../tickets/marrowby-client.js");
      return (await createMarrowbyClient(credentials).whoami()).name;
    },
    // Marrowby takes each entry only once, so an entry can be sent again without a check.
    hasEntry: async () => false,
    showsComment: true,
    logDoneCard: logToMarrowby,
  },
};

/** Users edit the configuration by hand, so a value can be anything. */
function hasText(value: unknown): boolean {
  return typeof value === "string" && value.trim() !== "";
}
