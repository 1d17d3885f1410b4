/*
 * Turns the schema library's validation issues into sentences for users. Loading the module
 * registers explainRefusedInput in zod's global configuration, so importing it once is enough. The
 * issue's path gives the subject of the sentence, and its code picks the rest.
 */
import { z } from "zod";

type Issue = z.core.$ZodRawIssue;

/**
 * Explains invalid input to users if its schema has no message of its own. The schema library's messages name types,
 * but not the field.
 */
export function explainRefusedInput(issue: Issue): string {
  const field = fieldOf(issue.path ?? []);
  switch (issue.code) {
    case "invalid_type":
      // A missing field also arrives as a wrong type, so this check has to come before the one for
      // the expected type.
      if (issue.input === undefined || issue.input === null) return `${field} is missing.`;
      return issue.expected === "int"
        ? `${field} has to be a whole number.`
        : `${field} has a form that can't be read.`;
    case "too_big":
      return `${field} ${sizeOf(issue.origin, issue.maximum, "at most")}.`;
    case "too_small":
      // A minimum of one character refuses only the empty string, so this says so directly.
      if (issue.origin === "string" && issue.minimum === 1) return `${field} is empty.`;
      return `${field} ${sizeOf(issue.origin, issue.minimum, "at least")}.`;
    case "invalid_format":
      return `${field} ${FORMATS[issue.format] ?? "has a form that can't be used here"}.`;
    case "invalid_value":
      return `${field} is none of the choices.`;
    default:
      return `${field} can't be used as it is.`;
  }
}

const FORMATS: Readonly<Record<string, string>> = {
  url: "has to be a full web address, such as https://example.com",
  email: "has to be an e-mail address",
  date: "has to be a date, such as 2026-01-31",
  datetime: "has to be a date with a time",
};

function sizeOf(origin: string, count: number | bigint, limit: "at most" | "at least"): string {
  if (origin === "string") return `has to have ${limit} ${count} ${count === 1 ? "character" : "characters"}`;
  if (origin === "array" || origin === "set") {
    return `has to have ${limit} ${count} ${count === 1 ? "entry" : "entries"}`;
  }
  return `has to be ${limit} ${count}`;
}

/** Names a field: the path "clients.2.siteUrl" becomes '"Site url" (entry 3)'. */
function fieldOf(path: readonly PropertyKey[]): string {
  // Takes the last text part, because numbers after it are only positions in a list.
  const name = path.findLast((part) => typeof part === "string");
  if (typeof name !== "string") return "What was entered";
  const words = name
    .replace(/([a-z\d])([A-Z])/g, "$1 $2")
    .replace(/[_-]+/g, " ")
    .toLowerCase();
  const entry = path.findLast((part) => typeof part === "number");
  // Indexes start at 0, but users count from 1. The type check keeps index 0, which a test for
  // truthiness would drop.
  const position = typeof entry === "number" ? ` (entry ${entry + 1})` : "";
  return `"${words.charAt(0).toUpperCase()}${words.slice(1)}"${position}`;
}

z.config({ customError: explainRefusedInput });
