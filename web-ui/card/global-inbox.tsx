import { NotYet } from "../shell/not-yet.js";

export interface GlobalInboxProps {
  onOpenCard: (projectId: string, cardId: string) => void;
}

/** The cards of all projects that wait for the user. */
export function GlobalInbox(_: GlobalInboxProps) {
  return <NotYet name="All Projects" />;
}
