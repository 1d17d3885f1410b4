export interface IssueImportDialogProps {
  slug: string;
  provider: "github" | "gitlab" | "teamwork";
  onClose: () => void;
  onImported: () => void;
}

export function IssueImportDialog(_: IssueImportDialogProps) {
  return null;
}
