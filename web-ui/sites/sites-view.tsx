import { NotYet } from "../shell/not-yet.js";

export interface SitesViewProps {
  /** Kept by the frame, so that the screen comes back as it was left. */
  tab: string;
  onTab: (tab: string) => void;
}

export function SitesView(_: SitesViewProps) {
  return <NotYet name="Sites" />;
}
