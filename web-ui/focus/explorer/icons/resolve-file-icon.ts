type IconsByName = Readonly<Record<string, string>>;

interface IconSections {
  fileNames: IconsByName;
  fileExtensions: IconsByName;
  folderNames: IconsByName;
  folderNamesExpanded: IconsByName;
}

/** As much of an icon theme's table as is needed to choose an icon. */
export interface IconTable extends IconSections {
  file: string;
  folder: string;
  folderExpanded: string;
  /** What light themes draw otherwise. */
  light: Partial<IconSections>;
}

export interface IconChoice {
  kind?: "file" | "folder";
  /** An open folder. */
  open?: boolean;
  light?: boolean;
}

/** The icon's id in the table. A file's whole name counts before its ending, and a longer ending before a shorter. */
export function resolveFileIcon(
  table: IconTable,
  name: string,
  { kind = "file", open = false, light = false }: IconChoice = {},
): string {
  const lower = name.toLowerCase();
  const iconOf = (section: keyof IconSections, key: string) =>
    (light ? ownValue(table.light[section], key) : undefined) ?? ownValue(table[section], key);
  if (kind === "folder") {
    return open
      ? (iconOf("folderNamesExpanded", lower) ?? table.folderExpanded)
      : (iconOf("folderNames", lower) ?? table.folder);
  }
  // Some tables keep the capitals of names such as "CLAUDE.md".
  const named = iconOf("fileNames", name) ?? iconOf("fileNames", lower);
  if (named !== undefined) return named;
  for (let dot = lower.indexOf("."); dot >= 0; dot = lower.indexOf(".", dot + 1)) {
    const icon = iconOf("fileExtensions", lower.slice(dot + 1));
    if (icon !== undefined) return icon;
  }
  return table.file;
}

/** Files may be called "constructor". */
function ownValue(map: IconsByName | undefined, key: string): string | undefined {
  return map && Object.hasOwn(map, key) ? map[key] : undefined;
}
