import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname, join, sep } from "node:path";

const LICENCE_FILE = /^(licen[sc]e|copying|notice)(\.|-|$)/i;

/** Writes the name, version and licence text of every package that one of these files came from. */
export function writeNotices(target, files) {
  const folders = [...new Set(files.map(packageFolderOf).filter(Boolean))].sort();
  const notices = folders.map(noticeOf);
  writeFileSync(target, `${notices.join(`\n${"-".repeat(78)}\n\n`)}`);
}

function packageFolderOf(file) {
  const marker = `${sep}node_modules${sep}`;
  const start = file.lastIndexOf(marker);
  if (start < 0) return null;
  const words = file.slice(start + marker.length).split(sep);
  const name = words[0].startsWith("@") ? words.slice(0, 2) : words.slice(0, 1);
  return join(file.slice(0, start + marker.length), ...name);
}

function noticeOf(folder) {
  const manifest = manifestOf(folder);
  const texts = [folder, ...familyOf(folder, manifest)].map(licenceTextOf);
  const licence = texts.find(Boolean) ?? `Licence: ${manifest.license ?? "not stated"}`;
  return `${manifest.name} ${manifest.version}\n\n${licence}\n`;
}

/**
 * Returns the packages of the same scope with the same licence, because some packages leave the licence text to one of
 * them.
 */
function familyOf(folder, { name, license }) {
  if (!name.startsWith("@")) return [];
  const others = readdirSync(dirname(folder)).map((other) => join(dirname(folder), other));
  return others.filter((other) => manifestOf(other).license === license);
}

function manifestOf(folder) {
  return JSON.parse(readFileSync(join(folder, "package.json"), "utf8"));
}

function licenceTextOf(folder) {
  const names = readdirSync(folder).filter((name) => LICENCE_FILE.test(name));
  return names.map((name) => readFileSync(join(folder, name), "utf8").trim()).join("\n\n");
}
