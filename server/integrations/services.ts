/*
 * Connects the ticket, task and time services to the rest of the server. They get functions
 * instead of values, and each function asks `context()` when it is called, so that it works with
 * the current settings, boards and sessions. This also matters because part of the result belongs
 * to an `AgentsContext` itself, which may not be complete when the services are created. Modules
 * needed only for some calls are imported inside the functions.
 */
import type { AgentsContext } from "../agents/context.js";
import { platformCloudConfig } from "../store/cloud/platform-cloud-config.js";
import {
  type MarrowbyCredentials,
  marrowbyCredentials,
  storedMarrowbyCredentials,
} from "../store/tokens/marrowby.js";
import { googleServices } from "./google-services.js";
import { getTask } from "./task-sources/get-task.js";
import { applyTeamworkColumnTransition } from "./teamwork/column-transition.js";
import { getMyTeamworkIdentitySoon, getTeamworkConfig, teamworkFetch } from "./teamwork/teamwork-client.js";
import { TicketStatusSync } from "./tickets/ticket-status-sync.js";
import { TimeAutoLog } from "./time/time-auto-log.js";

/** How long to wait for the project's status map from the team cloud when a ticket follows its card. */
const STATUS_MAP_LIMIT_MS = 2_500;

/**
 * Creates the ticket, task and time services that a session needs. Their clients only load when there is something to
 * send.
 */
export function createIntegrationServices(context: () => AgentsContext): Pick<
  AgentsContext,
  "teamwork" | "taskSources" | "google"
> & {
  ticketSync: TicketStatusSync;
  timeAutoLog: TimeAutoLog;
} {
  /** Outside of the server, the settings in memory may be old, so this reads the saved ones. */
  const credentials = async (): Promise<MarrowbyCredentials | null> =>
    context().port === 0 ? storedMarrowbyCredentials() : marrowbyCredentials(context().config);

  const ticketSync = new TicketStatusSync({
    credentials,
    terminals: () => context().terminalManager,
    // A project without a link gives null. A link that can't be read throws instead, so that a
    // failed read isn't mistaken for "not linked".
    async statusMap(slug, ticketKey, signal) {
      const [{ readProjectLinkResult }, { statusMapForTicket }] = await Promise.all([
        import("./tickets/project-link.js"),
        import("./tickets/status-map.js"),
      ]);
      const cloud = platformCloudConfig(context().config);
      // Ends at the time limit or through the caller's `signal`.
      const read = await readProjectLinkResult(cloud, slug, { timeoutMs: STATUS_MAP_LIMIT_MS, signal });
      if (read.state === "unreadable") throw new Error(read.reason);
      return read.state === "linked" ? statusMapForTicket(read.link, ticketKey) : null;
    },
  });

  const timeAutoLog = new TimeAutoLog({
    marrowby: credentials,
    board: (slug) => context().getBoardManager(slug),
    sessions: (slug) => context().getSessionManager(slug),
    async isOn(slug) {
      // Reads the time settings on every call, so switching the log on or off needs no restart.
      const { isAutoLogOn, readTimeConfig } = await import("./time/time-settings.js");
      return isAutoLogOn((await readTimeConfig()).stored, slug);
    },
    // An unknown project, or one without the flag, counts as not shared.
    isShared: async (slug) => (await context().registry.get(slug))?.cloudSynced === true,
    async facts(slug, signal) {
      const { readTimeConfig, timeDestinationFacts } = await import("./time/time-settings.js");
      // The three reads don't depend on each other, so they run side by side. If one fails,
      // `facts` fails too.
      const [{ stored }, marrowby, project] = await Promise.all([
        readTimeConfig(),
        credentials(),
        context().registry.get(slug),
      ]);
      return timeDestinationFacts({ slug, project, config: context().config, stored, marrowby, signal });
    },
    async isInFocus(cardId) {
      const sessions = await (await context().getFocusStore()).list();
      // Sessions without a linked card are skipped by the `?.`, as undefined never equals a card's
      // ID.
      return sessions.some(({ cardLink }) => cardLink?.cardId === cardId);
    },
    async teamworkProjectId(slug) {
      // Null stands both for an unknown project and for one without a Teamwork project.
      return (await context().registry.get(slug))?.teamworkProjectId ?? null;
    },
    async agent(slug, cardId) {
      const { cardAgent } = await import("./time/card-agent.js");
      return cardAgent(context(), slug, cardId);
    },
  });

  return {
    ticketSync,
    timeAutoLog,
    teamwork: {
      // Passes on the context of the moment, so callers only hand over the request.
      async createCardTask(request) {
        const { createCardTask } = await import("./teamwork/card-task.js");
        return createCardTask(context(), request);
      },
      getTeamworkConfig,
      me: getMyTeamworkIdentitySoon,
      teamworkFetch,
      applyTeamworkColumnTransition,
    },
    taskSources: { getTask },
    google: googleServices,
  };
}
