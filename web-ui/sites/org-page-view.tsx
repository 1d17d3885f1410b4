import { NotYet } from "../shell/not-yet.js";

export interface OrgPageViewProps {
  pageId: string;
  label: string;
}

/** A page of the organization's own. */
export function OrgPageView({ label }: OrgPageViewProps) {
  return <NotYet name={label} />;
}
