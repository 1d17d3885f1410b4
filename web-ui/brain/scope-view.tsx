import { NotYet } from "../shell/not-yet.js";

export type ScopeTab = "out-of-scope";

export interface ScopeViewProps {
  slug: string;
  initialTab: ScopeTab | null;
  onBack: () => void;
}

/** What was agreed with the client, and what of it is done. */
export function ScopeView({ onBack }: ScopeViewProps) {
  return <NotYet name="Scope" onBack={onBack} />;
}
