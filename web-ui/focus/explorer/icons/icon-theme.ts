import {
  file,
  fileExtensions,
  fileNames,
  folder,
  folderExpanded,
  folderNames,
  folderNamesExpanded,
  iconDefinitions,
  light,
} from "material-icon-theme/dist/material-icons.json";
import { type IconChoice, type IconTable, resolveFileIcon } from "./resolve-file-icon.js";

/** The script only contains the addresses of the pictures, because the pictures would make it ten times as large. */
const pictures = import.meta.glob<string>("../../../../node_modules/material-icon-theme/icons/*.svg", {
  eager: true,
  import: "default",
  query: "?url&no-inline",
});
const addresses = new Map(Object.entries(pictures).map(([path, address]) => [baseName(path), address]));
const definitions = new Map(Object.entries(iconDefinitions).map(([id, { iconPath }]) => [id, iconPath]));

const table: IconTable = {
  file,
  fileExtensions,
  fileNames,
  folder,
  folderExpanded,
  folderNames,
  folderNamesExpanded,
  light,
};

/** Returns the URL of an icon. Undefined if the theme has no picture for it. */
export function iconAddress(name: string, choice: IconChoice): string | undefined {
  return addresses.get(baseName(definitions.get(resolveFileIcon(table, name, choice)) ?? ""));
}

function baseName(path: string): string {
  return path.slice(path.lastIndexOf("/") + 1);
}
