import type { AgentsContext } from "../agents/context.js";
import {
  downloadDriveFile,
  exportDriveFileText,
  getDriveFileMeta,
  searchDriveFiles,
} from "./drive/drive-files.js";
import { getMessagesMetadata } from "./gmail/gmail-batch.js";
import { createGmailDraft } from "./gmail/gmail-drafts.js";
import { getGmailMessage, getGmailThread, listGmailMessages } from "./gmail/gmail-messages.js";
import { headerValue, messageBodyText } from "./gmail/mail-text.js";
import { readCredentials } from "./mail/google-credentials.js";
import { getGmailAccessToken } from "./mail/google-token.js";
import { composeMimeMessage } from "./mail/mime-message.js";
import { getTask } from "./task-sources/get-task.js";
import { applyTeamworkColumnTransition } from "./teamwork/column-transition.js";
import { getMyTeamworkIdentity, getTeamworkConfig, teamworkFetch } from "./teamwork/teamwork-client.js";
import { TicketStatusSync } from "./tickets/ticket-status-sync.js";
import { TimeAutoLog } from "./time/time-auto-log.js";

/** What the life of a session needs of ticket, task and time services. */
export function createIntegrationServices(): Pick<AgentsContext, "teamwork" | "taskSources" | "google"> & {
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
    google: {
      getGmailAccessToken,
      readCredentials,
      composeMimeMessage,
      createGmailDraft,
      listGmailMessages,
      getMessagesMetadata,
      getGmailMessage,
      getGmailThread,
      headerValue,
      messageBodyText,
      searchDriveFiles,
      getDriveFileMeta,
      exportDriveFileText,
      downloadDriveFile,
    },
  };
}
