/*
 * Converts between CSV and JSON for the text tools, with JsonNode as the form in between, so
 * numbers keep their spelling.
 */
import { csvText, detectDelimiter, readCells } from "../../../../common/csv.js";
import { type JsonNode, jsonObject, jsonString, parseJsonText, plainText, prettyJson } from "./json-text.js";

export function csvToJson(text: string): string {
  // A tab at the start belongs to an empty first cell, so it must stay.
  const table = text.replace(/^[ \r\n]+/, "").trimEnd();
  const [header, ...rows] = readCells(table, detectDelimiter(table));
  if (!header) throw new Error("No CSV header row");
  // Values are always strings. A short row is filled up with empty texts, and cells beyond the
  // header are dropped.
  const items = rows.map((row) =>
    jsonObject(header.map((name, index) => [name, jsonString(row[index] ?? "")])),
  );
  return prettyJson({ items });
}

export function jsonToCsv(text: string): string {
  const node = parseJsonText(text);
  // Anything but a list becomes a single null, so it fails with the same error as a list that
  // holds a non-object.
  const rows = "items" in node ? node.items.map(membersOf) : [null];
  const records = rows.filter((row) => row !== null);
  if (records.length < rows.length) throw new Error("Expected a JSON array of objects");
  // Collects the keys of all objects in order of first appearance. [{"a":1},{"b":2}] gives the
  // columns a and b, with an empty cell where an object lacks the key.
  const header = [...new Set(records.flatMap((record) => [...record.keys()]))];
  const lines = [header, ...records.map((record) => header.map((name) => plainText(record.get(name))))];
  return csvText(lines);
}

function membersOf(node: JsonNode): Map<string, JsonNode> | null {
  return "members" in node ? new Map(node.members.map(([key, value]) => [JSON.parse(key), value])) : null;
}
