type IconsByName = Readonly<Record<string, string>>;

interface IconSections {
  fileNames: IconsByName;
  fileExtensions: IconsByName;
  folderNames: IconsByName;
  folderNamesExpanded: IconsByName;
}

/** The part of an icon theme's table that is needed to choose an icon. */
export interface IconTable extends IconSections {
  file: string;
  folder: string;
  folderExpanded: string;
  /** The icons that are different in light themes. */
  light: Partial<IconSections>;
}

export interface IconChoice {
  kind?: "file" | "folder";
  /** Whether the folder is open. */
  open?: boolean;
  light?: boolean;
}

/**
 * Returns the icon's id in the table. A file's whole name takes precedence over its extension, and a longer extension
 * over a shorter one.
 */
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
  // Try the name as it is first, because some tables keep the capitals of names such as "CLAUDE.md".
  const named = iconOf("fileNames", name) ?? iconOf("fileNames", lower);
  if (named !== undefined) return named;
  for (let dot = lower.indexOf("."); dot >= 0; dot = lower.indexOf(".", dot + 1)) {
    const icon = iconOf("fileExtensions", lower.slice(dot + 1));
    if (icon !== undefined) return icon;
  }
  return table.file;
}

/** Ignores inherited properties, because a file may be called "constructor". */
function ownValue(map: IconsByName | undefined, key: string): string | undefined {
  return map && Object.hasOwn(map, key) ? map[key] : undefined;
}
