import { type JsonNode, jsonObject, jsonString, parseJsonText, plainText, prettyJson } from "./json-text.js";

export function readCsv(text: string): string[][] {
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = "";
  let isQuoted = false;
  const endRow = () => {
    rows.push([...row, cell]);
    row = [];
    cell = "";
  };
  for (let at = 0; at < text.length; at += 1) {
    const character = text[at];
    if (isQuoted) {
      if (character !== '"') cell += character;
      else if (text[at + 1] === '"') {
        cell += '"';
        at += 1;
      } else isQuoted = false;
    } else if (character === '"') isQuoted = true;
    else if (character === ",") {
      row.push(cell);
      cell = "";
    } else if (character === "\n" || character === "\r") {
      endRow();
      if (character === "\r" && text[at + 1] === "\n") at += 1;
    } else cell += character;
  }
  if (cell !== "" || row.length > 0) endRow();
  return rows;
}

export function csvToJson(text: string): string {
  const [header, ...rows] = readCsv(text.trim());
  if (!header) throw new Error("No CSV header row");
  const items = rows.map((row) =>
    jsonObject(header.map((name, index) => [name, jsonString(row[index] ?? "")])),
  );
  return prettyJson({ items });
}

export function jsonToCsv(text: string): string {
  const node = parseJsonText(text);
  const rows = "items" in node ? node.items.map(membersOf) : [null];
  const records = rows.filter((row) => row !== null);
  if (records.length < rows.length) throw new Error("Expected a JSON array of objects");
  const header = [...new Set(records.flatMap((record) => [...record.keys()]))];
  const lines = [header, ...records.map((record) => header.map((name) => plainText(record.get(name))))];
  return lines.map((cells) => cells.map(csvCell).join(",")).join("\n");
}

function membersOf(node: JsonNode): Map<string, JsonNode> | null {
  return "members" in node ? new Map(node.members.map(([key, value]) => [JSON.parse(key), value])) : null;
}

function csvCell(text: string): string {
  return /[",\n\r]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}
