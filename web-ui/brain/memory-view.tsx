/*
 * Draws the `NotYet` screen for Memory and hands it `onBack`.
 */
import { NotYet } from "../shell/not-yet.js";

export interface MemoryViewProps {
  slug: string;
  onBack: () => void;
}

export function MemoryView({ onBack }: MemoryViewProps) {
  return <NotYet name="Memory" onBack={onBack} />;
}
