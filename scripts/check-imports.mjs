import { readFileSync } from "node:fs";
import { dirname, join, normalize } from "node:path";
import { GIT_ROOMS, KEPT_FOR, LOADED_ON_DEMAND, PAGE_ROOMS, SERVER_ROOMS } from "./rooms.mjs";
import { sourceFiles } from "./source-files.mjs";

const IMPORT =
  /(?:^|[^.\w$])(?:(import|export)\s+(type\s+)?[^"'()]*?\bfrom\s*|(import)\s*|(import)\s*\(\s*)["']([^"'\n]+)["']/g;

/** Finds all imports that the rules forbid, as "file:line: import — rule". */
export function findWrongImports(root, files = sourceFiles(root)) {
  const wrong = [];
  for (const file of files) {
    if (isTest(file)) continue;
    const text = withoutComments(readFileSync(join(root, file), "utf8"));
    for (const { target, how, end } of importsOf(text)) {
      if (!target.startsWith(".")) continue;
      const rule = /\.(test|fixture)\.jsx?$/.test(target)
        ? "only tests may import this"
        : brokenRule(file, normalize(join(dirname(file), target)), how);
      if (rule) wrong.push(`${file}:${lineOf(text, end)}: ${target} — ${rule}`);
    }
  }
  return wrong;
}

/**
 * Finds the imports and re-exports in a text without comments. `how` is "type", "value" or "on demand", and `end` is
 * the position after the import.
 */
export function importsOf(text) {
  return [...text.matchAll(IMPORT)].map((found) => ({
    target: found[5],
    how: found[4] ? "on demand" : found[2] ? "type" : "value",
    end: found.index + found[0].length,
  }));
}

/** Whether a file may import anything: tests, their fixtures, tools, and settings in the root folder. */
function isTest(file) {
  return /\.(test|fixture)\.tsx?$/.test(file) || /^(test|bench|scripts)\//.test(file) || /^[^/]+$/.test(file);
}

/** Replaces comments with spaces, so that lines keep their numbers. */
function withoutComments(text) {
  const blank = (comment) => comment.replace(/[^\n]/g, " ");
  return text.replace(/\/\*[\s\S]*?\*\//g, blank).replace(/(^|\s)\/\/[^\n]*/g, blank);
}

function lineOf(text, index) {
  return text.slice(0, index).split("\n").length;
}

function brokenRule(file, target, how) {
  const owners = KEPT_FOR[target.replace(/\.js$/, "")];
  if (owners && how !== "type" && !owners.some((owner) => file.startsWith(owner))) {
    return `only ${owners.join(", ")} may import this`;
  }
  for (const rooms of [GIT_ROOMS, SERVER_ROOMS, PAGE_ROOMS]) {
    const from = placeOf(file, rooms);
    const to = placeOf(target, rooms);
    if (!from) continue;
    if (!to) continue;
    if (to.room === from.room || to.rank < from.rank) return null;
    if (to.rank > from.rank) return `${from.room} may not import from ${to.room}, which lies to its right`;
    const isOnDemand = LOADED_ON_DEMAND.some((way) => way.from === from.room && way.to === to.room);
    if (isOnDemand && how === "on demand") return null;
    return `${from.room} and ${to.room} are neighbours and don't import each other`;
  }
  if (placeOf(file, PAGE_ROOMS) && placeOf(target, SERVER_ROOMS)) {
    return how === "type" ? null : "the page may import only types from the server";
  }
  return `${dirname(file)} may not import from ${dirname(target)}`;
}

function placeOf(path, rooms) {
  let place = null;
  rooms.forEach((neighbours, rank) => {
    for (const room of neighbours) {
      const fits = path === room || path.startsWith(`${room}/`);
      if (fits && (!place || room.length > place.room.length)) place = { room, rank };
    }
  });
  return place;
}
