export interface RunProjectPanelProps {
  slug: string;
  open: boolean;
  onClose: () => void;
}

export function RunProjectPanel(_: RunProjectPanelProps) {
  return null;
}
