import { NotYet } from "../shell/not-yet.js";

export interface CoworkerViewProps {
  /** Opened once; the screen then says so. */
  openItemId: string | null;
  onOpenedItem: () => void;
  openSiteUpdateId: string | null;
  onOpenedSiteUpdate: () => void;
}

export function CoworkerView(_: CoworkerViewProps) {
  return <NotYet name="Cowork" />;
}
