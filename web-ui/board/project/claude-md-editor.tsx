export interface ClaudeMdEditorProps {
  slug: string;
  onClose: () => void;
}

export function ClaudeMdEditor(_: ClaudeMdEditorProps) {
  return null;
}
