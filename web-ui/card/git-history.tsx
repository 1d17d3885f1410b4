import { NotYet } from "../shell/not-yet.js";

export interface GitHistoryProps {
  slug: string;
  onBack: () => void;
}

export function GitHistory({ onBack }: GitHistoryProps) {
  return <NotYet name="Git history" onBack={onBack} />;
}
