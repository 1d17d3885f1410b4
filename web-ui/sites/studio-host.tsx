import { NotYet } from "../shell/not-yet.js";

export interface StudioHostProps {
  openDesignId: string | null;
  /** Tells which design shows, so that the page's address names it. */
  onDesignOpened: (designId: string) => void;
}

export function StudioHost(_: StudioHostProps) {
  return <NotYet name="Studio (Alpha)" />;
}
