export interface FromEmailDialogProps {
  slug: string;
  onClose: () => void;
  /** With how many cards were created. */
  onCompleted: (count: number) => void;
}

export function FromEmailDialog(_: FromEmailDialogProps) {
  return null;
}
