/*
 * Holds the text tools as functions from text to text, and runs one by its id. runTransform looks
 * the id up in the transforms map and awaits the outcome, so a tool may be synchronous or not.
 * Tools that work line by line are built with eachLine or eachOfLines, and the JSON tools go
 * through JsonNode so that numbers stay as written. Bad input is reported by throwing an error
 * with a readable message, and one bad line fails the whole text.
 */
import { partsOf } from "../../../../common/parts-of.js";
import { base64OfText, bytesOfBase64 } from "../../../kit/base64.js";
import { csvToJson, jsonToCsv } from "./csv.js";
import {
  type JsonNode,
  jsonObject,
  jsonString,
  minifyJson,
  parseJsonText,
  plainText,
  prettyJson,
  sortJsonKeys,
} from "./json-text.js";
import { unserializePhp } from "./unserialize-php.js";

type Transform = (text: string) => string | Promise<string>;

const LOREM =
  "Lorem ipsum dolor sit amet, consectetur adipiscing elit, sed do eiusmod tempor incididunt ut labore et dolore " +
  "magna aliqua. Ut enim ad minim veniam, quis nostrud exercitation ullamco laboris nisi ut aliquip ex ea commodo " +
  "consequat.";
/**
 * Only these names are decoded. Any other entity stays in the text as it is.
 */
const HTML_NAMES = new Map([
  ["amp", "&"],
  ["lt", "<"],
  ["gt", ">"],
  ["quot", '"'],
  ["apos", "'"],
  ["nbsp", "\u00a0"],
]);
/** Timestamps of at least this size are in milliseconds, smaller ones in seconds. */
const FIRST_MILLISECONDS = 100_000_000_000;

const bytesOf = (text: string) => new TextEncoder().encode(text);
/**
 * Bytes that aren't valid UTF-8 become replacement characters instead of an error.
 */
const textOf = (bytes: Uint8Array) => new TextDecoder().decode(bytes);
const hexOf = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(16).padStart(2, "0")).join("");

/** Converts each line. Blank lines stay as they are. */
const eachLine =
  (convert: (line: string) => string): Transform =>
  (text) =>
    text
      .split("\n")
      .map((line) => (line.trim() ? convert(line.trim()) : line))
      .join("\n");

/**
 * Hands over the lines together and untrimmed, blank ones included, for changes that reorder, drop
 * or compare lines.
 */
const eachOfLines =
  (change: (lines: string[]) => string[]): Transform =>
  (text) =>
    change(text.split("\n")).join("\n");

/**
 * Splits at spaces, underscores, hyphens, and where a capital follows a small letter or a digit.
 * "userID2Name" gives "user", "ID2" and "Name", so snake case makes it "user_id2_name".
 */
function wordsOf(text: string): string[] {
  return text
    .replace(/([\p{Ll}\d])(\p{Lu})/gu, "$1 $2")
    .split(/[\s_-]+/)
    .filter(Boolean);
}

const capitalised = (word: string) => word.charAt(0).toUpperCase() + word.slice(1).toLowerCase();
const joinedWords = (join: (words: string[]) => string) => eachLine((line) => join(wordsOf(line)));

/** Reads a whole number of any size. */
function wholeNumber(line: string, prefix: "0x" | "0b" | "", pattern: RegExp): bigint {
  // The prefix is optional in the input: "0xff" and "ff" both give 255.
  const digits = prefix && line.toLowerCase().startsWith(prefix) ? line.slice(2) : line;
  if (!pattern.test(digits)) throw new Error(`Not a number: ${line}`);
  // BigInt needs the prefix to read the digits in the right base.
  if (prefix) return BigInt(prefix + digits);
  return digits.startsWith("-") ? -BigInt(digits.slice(1)) : BigInt(digits);
}

const decimal = (line: string) => wholeNumber(line, "", /^-?\d+$/);

async function digest(name: string, text: string): Promise<string> {
  return hexOf(new Uint8Array(await crypto.subtle.digest(name, bytesOf(text))));
}

function base64Decode(text: string): string {
  try {
    // Maps the URL-safe alphabet to the standard one, which JWT parts depend on.
    return textOf(bytesOfBase64(text.trim().replaceAll("-", "+").replaceAll("_", "/")));
  } catch {
    throw new Error("Not valid Base64");
  }
}

/**
 * Reads only the first two parts, and accepts a copied "Bearer " in front. Any further part is
 * ignored.
 */
function decodeJwt(text: string): string {
  const [header, payload] = text
    .trim()
    .replace(/^bearer /i, "")
    .split(".");
  if (header === undefined || payload === undefined) {
    throw new Error("Not a JWT: expected header.payload.signature");
  }
  // JWT parts come without padding, so this fills them up to a multiple of four: 18 characters get
  // two "=".
  const part = (encoded: string) =>
    parseJsonText(base64Decode(encoded.padEnd(Math.ceil(encoded.length / 4) * 4, "=")));
  return prettyJson(
    jsonObject([
      ["header", part(header)],
      ["payload", part(payload)],
    ]),
  );
}

function hexDecode(text: string): string {
  // Accepts common ways to write bytes. "0x48, 0x69" becomes "4869", which decodes to "Hi".
  const digits = text.replace(/0x|[\s:,-]/gi, "");
  if (digits.length % 2 === 1 || !/^[\da-f]*$/i.test(digits)) {
    throw new Error("Not hex: use pairs of 0-9 and a-f");
  }
  const pairs = digits.match(/../g) ?? [];
  return textOf(Uint8Array.from(pairs, (pair) => Number.parseInt(pair, 16)));
}

function queryToJson(text: string): string {
  const values = new Map<string, JsonNode[]>();
  const query = text.trim();
  // Takes what follows the first "?". Without one, indexOf gives -1 and the slice starts at 0, so
  // a bare query works too.
  for (const [name, value] of new URLSearchParams(query.slice(query.indexOf("?") + 1))) {
    values.set(name, [...(values.get(name) ?? []), jsonString(value)]);
  }
  const entries = [...values].map(([name, items]): [string, JsonNode] => {
    const [first = jsonString("")] = items;
    // A name that occurs once gets a plain string, a repeated one a list: "a=1&a=2&b=3" gives a
    // the list "1", "2" and b the string "3".
    return [name, items.length > 1 ? { items } : first];
  });
  return prettyJson(jsonObject(entries));
}

function jsonToQuery(text: string): string {
  const node = parseJsonText(text);
  if (!("members" in node)) throw new Error("Expected a JSON object");
  const pairs = node.members.flatMap(([key, value]) => {
    const name: string = JSON.parse(key);
    const values = "items" in value ? value.items : [value];
    // plainText would turn null into an empty text, so it is written out here.
    // {"a":[1,2],"b":null} becomes "a=1&a=2&b=null", and an empty list adds nothing.
    return values.map((each) => [name, "raw" in each && each.raw === "null" ? "null" : plainText(each)]);
  });
  return new URLSearchParams(pairs).toString();
}

function htmlDecode(text: string): string {
  // Decodes in a single pass, so "&amp;lt;" becomes "&lt;" and not "<".
  return text.replace(/&(#x[\da-f]+|#\d+|[a-z]+);/gi, (entity: string, name: string) => {
    if (!name.startsWith("#")) return HTML_NAMES.get(name.toLowerCase()) ?? entity;
    const isHex = /^#x/i.test(name);
    const code = Number.parseInt(name.slice(isHex ? 2 : 1), isHex ? 16 : 10);
    // String.fromCodePoint throws above this limit, so such an entity is left as text.
    return code <= 0x10ffff ? String.fromCodePoint(code) : entity;
  });
}

function urlDecode(text: string): string {
  try {
    // Plus signs must be replaced before decoding. Afterwards, a real plus from "%2B" would become
    // a space as well.
    return decodeURIComponent(text.replaceAll("+", " "));
  } catch {
    throw new Error("Not valid percent-encoding");
  }
}

function countOf(text: string): string {
  const words = text.split(/\s+/).filter(Boolean).length;
  const lines = text === "" ? 0 : text.split("\n").length;
  // Spreading the text counts code points, so a simple emoji is one character, although its length
  // is 2.
  return `Characters: ${[...text].length}\nWords: ${words}\nLines: ${lines}`;
}

function sumOf(text: string): string {
  // Remove apostrophes between digits, because Swiss prices are written as 1'250.00.
  const plain = text.replace(/(?<=\d)['’](?=\d{3}(?!\d))/g, "");
  const groups = plain.match(/-?\d+(?:[.,]\d+)*/g) ?? [];
  // One number such as "3,50" decides how the whole text is read. In "3,50 1.250" the dot then
  // separates thousands, and the sum is 1253.5.
  const hasDecimalComma = groups.some((group) => /^[^,]+,\d{1,2}$/.test(group));
  const sum = groups
    .flatMap((group) => numbersIn(group, hasDecimalComma))
    .reduce((total, number) => total + number, 0);
  // Rounding to 15 digits hides floating-point noise: 0.1 + 0.2 gives 0.3.
  return String(Number(sum.toPrecision(15)));
}

/** Reads digits with dots and commas between them. They are one number, or a list such as "10,20,30". */
function numbersIn(group: string, hasDecimalComma: boolean): number[] {
  if (hasDecimalComma && /^-?(?:\d+|[1-9]\d{0,2}(?:\.\d{3})+)(?:,\d+)?$/.test(group))
    return [Number(group.replaceAll(".", "").replace(",", "."))];
  // Commas count as thousands separators only if decimals follow. "1,250.00" is one number, but
  // "1,250" is read below as the list 1 and 250.
  if (/^-?\d{1,3}(?:,\d{3})+\.\d+$/.test(group)) return [Number(group.replaceAll(",", ""))];
  return (group.match(/-?\d+(\.\d+)?/g) ?? []).map(Number);
}

function dateOfTimestamp(line: string): string {
  const value = Number(line);
  // Compares the absolute value, so that dates before 1970 work in milliseconds too. 1700000000 is
  // below the limit and is read as seconds, in November 2023.
  const date = new Date(Math.abs(value) >= FIRST_MILLISECONDS ? value : value * 1000);
  // Checked first, because toISOString would throw a less helpful error for an invalid date.
  if (Number.isNaN(date.getTime())) throw new Error(`Not a timestamp: ${line}`);
  return date.toISOString();
}

function timestampOfDate(line: string): string {
  const ms = Date.parse(line);
  if (Number.isNaN(ms)) throw new Error(`Not a date: ${line}`);
  // Rounds down, also before 1970: -500 ms gives -1.
  return String(Math.floor(ms / 1000));
}

/** Uses random bytes, because `crypto.randomUUID` is missing on pages without encryption. */
function uuid(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  // Sets the version digit to 4 and keeps the low four bits random, so 0xab becomes 0x4b. The next
  // line sets the two variant bits in the same way.
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  return hexOf(bytes).replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}

/**
 * The keys are the ids that runTransform accepts. The last two entries ignore the text they are
 * given.
 */
const transforms = new Map<string, Transform>([
  ["json-format", (text) => prettyJson(parseJsonText(text))],
  ["json-minify", (text) => minifyJson(parseJsonText(text))],
  ["json-sort", (text) => prettyJson(sortJsonKeys(parseJsonText(text)))],
  ["csv-to-json", csvToJson],
  ["json-to-csv", jsonToCsv],
  ["query-to-json", queryToJson],
  ["json-to-query", jsonToQuery],
  ["php-unserialize", (text) => prettyJson(unserializePhp(text))],
  ["jwt-decode", decodeJwt],
  [
    "html-encode",
    (text) =>
      text
        .replaceAll("&", "&amp;")
        .replaceAll("<", "&lt;")
        .replaceAll(">", "&gt;")
        .replaceAll('"', "&quot;")
        .replaceAll("'", "&#39;"),
  ],
  ["html-decode", htmlDecode],
  ["url-encode", encodeURIComponent],
  ["url-decode", urlDecode],
  ["add-slashes", (text) => text.replace(/[\\'"]/g, "\\$&").replaceAll("\0", "\\0")],
  ["remove-slashes", (text) => text.replace(/\\([\s\S])/g, "$1")],
  ["base64-encode", base64OfText],
  ["base64-decode", base64Decode],
  ["hex-encode", (text) => hexOf(bytesOf(text))],
  ["hex-decode", hexDecode],
  ["dec-to-hex", eachLine((line) => decimal(line).toString(16))],
  ["hex-to-dec", eachLine((line) => wholeNumber(line, "0x", /^[\da-f]+$/i).toString())],
  ["dec-to-bin", eachLine((line) => decimal(line).toString(2))],
  ["bin-to-dec", eachLine((line) => wholeNumber(line, "0b", /^[01]+$/).toString())],
  ["sha1", (text) => digest("SHA-1", text)],
  ["sha256", (text) => digest("SHA-256", text)],
  ["sha512", (text) => digest("SHA-512", text)],
  [
    "camel-case",
    joinedWords(([first = "", ...rest]) => first.toLowerCase() + rest.map(capitalised).join("")),
  ],
  ["pascal-case", joinedWords((words) => words.map(capitalised).join(""))],
  ["snake-case", joinedWords((words) => words.join("_").toLowerCase())],
  ["constant-case", joinedWords((words) => words.join("_").toUpperCase())],
  ["kebab-case", joinedWords((words) => words.join("-").toLowerCase())],
  ["title-case", (text) => text.replace(/(?<![\p{L}\p{N}'’])\p{L}/gu, (letter) => letter.toUpperCase())],
  ["upper-case", (text) => text.toUpperCase()],
  ["lower-case", (text) => text.toLowerCase()],
  ["sort-lines", eachOfLines((lines) => lines.sort((a, b) => a.localeCompare(b)))],
  [
    "natural-sort-lines",
    eachOfLines((lines) => lines.sort((a, b) => a.localeCompare(b, undefined, { numeric: true }))),
  ],
  ["reverse-lines", eachOfLines((lines) => lines.reverse())],
  ["dedupe-lines", eachOfLines((lines) => [...new Set(lines)])],
  ["trim-lines", eachOfLines((lines) => lines.map((line) => line.trim()))],
  ["remove-empty-lines", eachOfLines((lines) => lines.filter((line) => line.trim()))],
  ["join-lines", (text) => partsOf(text, "\n").join(" ")],
  ["count", countOf],
  ["sum-numbers", sumOf],
  ["unix-to-date", eachLine(dateOfTimestamp)],
  ["date-to-unix", eachLine(timestampOfDate)],
  ["uuid", uuid],
  ["lorem", () => LOREM],
]);

/** Runs a transform. If that fails, throws an error whose message can be shown to the user. */
export async function runTransform(id: string, text: string): Promise<string> {
  const transform = transforms.get(id);
  if (!transform) throw new Error(`No transform ${id}`);
  // As the function is async, an error thrown by a synchronous tool also reaches the caller as a
  // rejected promise.
  return transform(text);
}
