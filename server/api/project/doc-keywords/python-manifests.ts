import { highestVersionInSpec } from "./version-numbers.js";

interface Requirement {
  /** In lower case. */
  name: string;
  version: string | null;
}

/** Reads one requirement, such as "Django[argon2]==4.2 ; python_version >= '3.8'". Null if the text isn't one. */
export function parsePythonRequirement(text: string): Requirement | null {
  // Ignore the part after the semicolon, which only says when the requirement applies.
  const [requirement = ""] = text.split(";");
  const [, name, rest] = /^([a-z0-9][a-z0-9._-]*)\s*(?:\[[^\]]*\])?(.*)$/is.exec(requirement.trim()) ?? [];
  return name === undefined ? null : { name: name.toLowerCase(), version: highestVersionInSpec(rest) };
}

/** Reads a `requirements.txt`. Ignores options, references to other files, and URLs. */
export function parseRequirements(text: string): Requirement[] {
  const lines = text.split("\n").map((line) => line.replace(/#.*/, "").trim());
  const packages = lines.filter((line) => line !== "" && !line.startsWith("-") && !line.includes("://"));
  return packages.map(parsePythonRequirement).filter((requirement) => requirement !== null);
}

/** Reads the runtime dependencies of a `pyproject.toml`, in the standard's form and in Poetry's. */
export function parsePyproject(text: string): Requirement[] {
  const lines = text.split(/\r?\n/).map(stripTomlComment);
  const listed = stringsOfArray(tomlTable(lines, "project").join("\n"), "dependencies");
  const poetry = tomlTable(lines, "tool.poetry.dependencies").flatMap((line) => {
    const [, name = "", value] = /^\s*([a-z0-9][\w.-]*)\s*=\s*(.+)$/i.exec(line) ?? [];
    if (name === "" || name.toLowerCase() === "python") return [];
    return { name: name.toLowerCase(), version: highestVersionInSpec(value) };
  });
  return [...listed.map(parsePythonRequirement).filter((requirement) => requirement !== null), ...poetry];
}

function tomlTable(lines: readonly string[], name: string): string[] {
  const start = lines.findIndex((line) => line.trim() === `[${name}]`);
  if (start === -1) return [];
  const body = lines.slice(start + 1);
  const end = body.findIndex((line) => line.startsWith("["));
  return end === -1 ? body : body.slice(0, end);
}

/** Keeps a "#" between quotes, because it is part of the text. */
export function stripTomlComment(line: string): string {
  return line.replace(/("[^"]*"|'[^']*')|#.*/g, (_, quoted = "") => quoted);
}

/** Returns the texts in `<key> = [...]`. Brackets between quotes don't end the list. */
function stringsOfArray(table: string, key: string): string[] {
  const array = new RegExp(`^[ \\t]*${key}[ \\t]*=[ \\t]*\\[((?:"[^"]*"|'[^']*'|[^\\]"'])*)`, "m").exec(
    table,
  )?.[1];
  return (array?.match(/"[^"]*"|'[^']*'/g) ?? []).map((text) => text.slice(1, -1));
}
