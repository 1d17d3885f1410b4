import { isObject, parseJson } from "../../../common/json.js";

/** Called for each value that was removed, with a description for the user. */
export type Note = (what: string) => void;

export const CLEANED_ADDRESS = "sign-in and query removed from the address";
const REFERENCE = /^(?:[A-Za-z]+ )?\$\{[A-Za-z_][A-Za-z0-9_]*\}$/;
const SECRET = /key|token|secret|password|passwd|pwd|auth|credential/i;
const HEADER_OPTION = /^(?:-H|--header)$/;

/** Whether a value only refers to a variable that each user sets, such as "${TOKEN}" or "Bearer ${TOKEN}". */
export function isReference(value: string): boolean {
  return value === "" || REFERENCE.test(value);
}

export function looksSecret(name: string): boolean {
  return SECRET.test(name);
}

/**
 * Removes the login, query and fragment from an address. Keeps a text that only refers to a variable. Empty for any
 * other text.
 */
export function cleanAddress(text: string): string {
  // Separate prefixes from the actual address, such as "jdbc:" in "jdbc:postgres://…".
  const [, around = "", address = ""] = /^((?:[a-z][\w+.-]*:)*?)([a-z][\w+.-]*:\/\/.*)$/is.exec(text) ?? [];
  if (isReference(text) || !URL.canParse(address)) return isReference(text) ? text : "";
  const { protocol, username, password, host, pathname, search, hash } = new URL(address);
  if (!username && !password && !search && !hash) return text;
  return `${around}${protocol}//${host}${pathname === "/" ? "" : pathname}`;
}

/** Removes everything that may be a secret from a program's arguments. */
export function cleanArguments(args: readonly string[], note: Note): string[] {
  const cleaned: string[] = [];
  for (let at = 0; at < args.length; at++) {
    const arg = args[at] ?? "";
    const next = args[at + 1];
    cleaned.push(cleanArgument(arg, note));
    const isOption = arg.startsWith("-") && !arg.includes("=");
    if (!isOption || next === undefined || next.startsWith("-")) continue;
    if (HEADER_OPTION.test(arg)) cleaned.push(cleanHeader(arg, next, note));
    else if (looksSecret(arg)) cleaned.push(hidden(next, `argument after ${arg}`, note));
    else continue;
    at++;
  }
  return cleaned;
}

function hidden(value: string, what: string, note: Note): string {
  if (isReference(value)) return value;
  note(what);
  return "";
}

/** Removes the value of any header, because each could grant access. */
function cleanHeader(option: string, text: string, note: Note): string {
  const [, start, name, value] = /^(([^:=\s]+)\s*[:=]\s*)(.*)$/s.exec(text) ?? [];
  if (start === undefined || value === undefined) return hidden(text, `argument after ${option}`, note);
  return (start + hidden(value, `header ${name}`, note)).trimEnd();
}

function cleanArgument(text: string, note: Note): string {
  if (isReference(text)) return text;
  const json = /^\s*[[{]/.test(text) ? parseJson(text) : undefined;
  if (json !== undefined) {
    const cleaned = JSON.stringify(cleanJson(json, "", note));
    return cleaned === JSON.stringify(json) ? text : cleaned;
  }
  // Matches "--option=value", "NAME=value" and "Name: value".
  const [, start, name = "", value] = /^((-[^=]+|[\w.-]+)(?:=|:\s+))(.*)$/s.exec(text) ?? [];
  if (start !== undefined && value !== undefined) {
    if (looksSecret(name)) return (start + hidden(value, `value of ${name}`, note)).trimEnd();
    return start + (HEADER_OPTION.test(name) ? cleanHeader(name, value, note) : cleanArgument(value, note));
  }
  return cleanWords(text, note);
}

const WORD = /"[^"]*"|'[^']*'|[^\s;]+/g;
const QUOTED = /^(["'])(.*)\1$/s;

/**
 * Removes secrets from the words of an argument, which can contain a whole command line, or a list such as
 * "host=db;password=x".
 */
function cleanWords(text: string, note: Note): string {
  const words = text.match(WORD) ?? [];
  if (words.length === 1 && words[0] === text) {
    if (!text.includes("://")) return text;
    const address = cleanAddress(text);
    if (address !== text) note(CLEANED_ADDRESS);
    return address;
  }
  const plain = words.map((word) => word.replace(QUOTED, "$2"));
  const cleaned = cleanArguments(plain, note);
  let at = 0;
  return text.replace(WORD, (word) => {
    const [before, now = ""] = [plain[at], cleaned[at++]];
    if (now === before) return word;
    const [, quote = ""] = QUOTED.exec(word) ?? [];
    return quote + now + quote || '""';
  });
}

function cleanJson(value: unknown, name: string, note: Note): unknown {
  if (typeof value === "string")
    return looksSecret(name) ? hidden(value, `value of ${name}`, note) : cleanArgument(value, note);
  if (Array.isArray(value)) {
    const texts = value.filter((item) => typeof item === "string");
    const isList = texts.length === value.length && !looksSecret(name);
    return isList ? cleanArguments(texts, note) : value.map((item) => cleanJson(item, name, note));
  }
  if (!isObject(value)) return value;
  // If a name looks secret, such as "auth", everything inside it is secret too.
  const nameOf = (key: string) => (looksSecret(name) ? `${name}.${key}` : key);
  return Object.fromEntries(
    Object.entries(value).map(([key, member]) => [key, cleanJson(member, nameOf(key), note)]),
  );
}
