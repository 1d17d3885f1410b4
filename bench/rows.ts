import { boardRows } from "./board.js";
import { brainLoadRow } from "./brain-load.js";
import { replyRow } from "./chat.js";
import { chipRows } from "./chips.js";
import { clientSiteRows } from "./client-sites.js";
import { commandRows } from "./commands.js";
import { designRows } from "./designs.js";
import { firstSnapshotRow } from "./first-snapshot.js";
import { focusFolderRows } from "./focus-folder.js";
import { focusSpawnRow } from "./focus-spawn.js";
import { focusTurnRow } from "./focus-turn.js";
import { gitRows } from "./git.js";
import { goingLiveRows } from "./going-live.js";
import { inboxRow } from "./inbox.js";
import { keptEditsRow } from "./kept-edits.js";
import { labRows } from "./lab.js";
import { labCanvasRows } from "./lab-canvas.js";
import { mailRow } from "./mail.js";
import type { Row } from "./measure.js";
import { memoryFileRows } from "./memory-files.js";
import { openCardRow } from "./open-card.js";
import { pageRows } from "./page.js";
import { planPageRows } from "./plan-pages.js";
import { planRow } from "./plans.js";
import { redirectRows } from "./redirects.js";
import { reviewRows } from "./reviews.js";
import { terminalRows } from "./terminal.js";
import { ticketRow } from "./ticket.js";

/** In the order in which the table shows them. */
export const rows: readonly Row[] = [
  ...commandRows,
  ...boardRows,
  ticketRow,
  focusSpawnRow,
  firstSnapshotRow,
  focusTurnRow,
  ...focusFolderRows,
  ...gitRows,
  ...labRows,
  keptEditsRow,
  brainLoadRow,
  ...memoryFileRows,
  mailRow,
  ...chipRows,
  planRow,
  ...planPageRows,
  inboxRow,
  ...designRows,
  ...goingLiveRows,
  ...clientSiteRows,
  ...reviewRows,
  ...redirectRows,
  ...terminalRows,
  ...pageRows,
  ...labCanvasRows,
  openCardRow,
  replyRow,
];
