interface FileIconProps {
  name: string;
  kind?: "file" | "folder";
  open?: boolean;
  className?: string;
}

export function FileIcon(_: FileIconProps) {
  return null;
}
