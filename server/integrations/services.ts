import type { AgentsContext } from "../agents/context.js";
import { getTask } from "./task-sources/get-task.js";
import { applyTeamworkColumnTransition } from "./teamwork/column-transition.js";
import { getMyTeamworkIdentity, getTeamworkConfig, teamworkFetch } from "./teamwork/teamwork-client.js";
import { TicketStatusSync } from "./tickets/ticket-status-sync.js";
import { TimeAutoLog } from "./time/time-auto-log.js";

/** What the life of a session needs of ticket, task and time services. */
export function createIntegrationServices(): Pick<AgentsContext, "teamwork" | "taskSources"> & {
  ticketSync: TicketStatusSync;
  timeAutoLog: TimeAutoLog;
} {
  return {
    ticketSync: new TicketStatusSync(),
    timeAutoLog: new TimeAutoLog(),
    teamwork: {
      getTeamworkConfig,
      me: getMyTeamworkIdentity,
      teamworkFetch,
      applyTeamworkColumnTransition,
    },
    taskSources: { getTask },
  };
}
