import { counted } from "../kit/counted.js";
import { showToast } from "../kit/toast-store.js";
import { refreshCards } from "../shell/cards/card-lists.js";
import type { NewTaskInitialValues } from "../shell/cards/types.js";
import { dialogOnDemand } from "../shell/on-demand.js";
import { useBoard } from "./board-context.js";
import { buildTasks } from "./build-tasks.js";
import type { NewTaskDialogProps } from "./new-task/new-task-dialog.js";
import type { IssueProvider } from "./toolbar/task-menu.js";

export const NewTaskDialog = dialogOnDemand<NewTaskDialogProps & { onClose: () => void }>(() =>
  import("./new-task/new-task-dialog.js").then((file) => file.NewTaskDialog),
);
const BuildTasksDialog = dialogOnDemand(() =>
  import("./sources/build-tasks-dialog.js").then((file) => file.BuildTasksDialog),
);
const FromEmailDialog = dialogOnDemand(() =>
  import("./sources/from-email-dialog.js").then((file) => file.FromEmailDialog),
);
const TeamworkTicketImport = dialogOnDemand(() =>
  import("./sources/teamwork-ticket-import.js").then((file) => file.TeamworkTicketImport),
);
const IssueImportDialog = dialogOnDemand(() =>
  import("./sources/import-issues-dialog.js").then((file) => file.IssueImportDialog),
);
const ClaudeMdEditor = dialogOnDemand(() =>
  import("./project/claude-md-editor.js").then((file) => file.ClaudeMdEditor),
);

/** The dialog that is open. There is only one at a time. */
export type OpenDialog =
  | { kind: "new-task"; initialValues?: NewTaskInitialValues }
  | { kind: "build-tasks" }
  | { kind: "from-email" }
  | { kind: "teamwork-ticket" }
  | { kind: "issues"; provider: IssueProvider }
  | { kind: "claude-md" };

interface BoardDialogProps {
  dialog: OpenDialog;
  /** Opens another dialog instead of this one; null closes it. */
  onOpen: (dialog: OpenDialog | null) => void;
}

export function BoardDialog({ dialog, onOpen }: BoardDialogProps) {
  const { slug } = useBoard();
  const onClose = () => onOpen(null);
  switch (dialog.kind) {
    case "new-task":
      return (
        <NewTaskDialog
          alwaysOpen
          slug={slug}
          columnId="backlog"
          initialValues={dialog.initialValues}
          onClose={onClose}
        />
      );
    case "build-tasks":
      return (
        <BuildTasksDialog slug={slug} onClose={onClose} onSubmit={(input) => void buildTasks(slug, input)} />
      );
    case "from-email":
      return <FromEmailDialog slug={slug} onClose={onClose} onCompleted={reportImported} />;
    case "teamwork-ticket":
      return (
        <TeamworkTicketImport
          onClose={onClose}
          onPicked={(initialValues) => onOpen({ kind: "new-task", initialValues })}
        />
      );
    case "issues":
      return (
        <IssueImportDialog
          slug={slug}
          provider={dialog.provider}
          onClose={onClose}
          onImported={() => void refreshCards()}
        />
      );
    case "claude-md":
      return <ClaudeMdEditor slug={slug} onClose={onClose} />;
  }
}

function reportImported(count: number): void {
  showToast(`${counted(count, "card")} added to Backlog.`, "success");
}
