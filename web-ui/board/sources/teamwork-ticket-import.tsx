import type { NewTaskInitialValues } from "../../shell/cards/types.js";

export interface TeamworkTicketImportProps {
  onClose: () => void;
  onPicked: (values: NewTaskInitialValues) => void;
}

export function TeamworkTicketImport(_: TeamworkTicketImportProps) {
  return null;
}
