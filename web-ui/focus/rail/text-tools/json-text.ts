/**
 * The parts of a JSON text. Numbers and strings stay as they are written, because parsing would change some of them.
 */
export type JsonNode =
  | { raw: string }
  | { items: JsonNode[] }
  /** The keys include their quotes. */
  | { members: [key: string, value: JsonNode][] };

const TOKEN = /\s*([[\]{}:,]|"(?:[^"\\]|\\.)*"|[^\s[\]{}:,"]+)/y;

export function parseJsonText(text: string): JsonNode {
  try {
    JSON.parse(text);
  } catch (error) {
    throw new Error(`Not valid JSON: ${error instanceof Error ? error.message : error}`);
  }
  const tokens = new RegExp(TOKEN);
  const next = () => tokens.exec(text)?.[1] ?? "";
  // Needs no check for the end of the text, because each list and object in valid JSON is closed.
  const read = (token: string): JsonNode => {
    if (token === "[") {
      const items: JsonNode[] = [];
      for (let part = next(); part !== "]"; part = next()) if (part !== ",") items.push(read(part));
      return { items };
    }
    if (token === "{") {
      const members: [string, JsonNode][] = [];
      for (let part = next(); part !== "}"; part = next()) {
        if (part === ",") continue;
        next();
        members.push([part, read(next())]);
      }
      return { members };
    }
    return { raw: token };
  };
  return read(next());
}

export function prettyJson(node: JsonNode, indent = ""): string {
  if ("raw" in node) return node.raw;
  const inner = `${indent}  `;
  const isList = "items" in node;
  const lines = isList
    ? node.items.map((item) => inner + prettyJson(item, inner))
    : node.members.map(([key, value]) => `${inner}${key}: ${prettyJson(value, inner)}`);
  const [open, close] = isList ? ["[", "]"] : ["{", "}"];
  return lines.length === 0 ? open + close : `${open}\n${lines.join(",\n")}\n${indent}${close}`;
}

export function minifyJson(node: JsonNode): string {
  if ("raw" in node) return node.raw;
  if ("items" in node) return `[${node.items.map(minifyJson).join(",")}]`;
  return `{${node.members.map(([key, value]) => `${key}:${minifyJson(value)}`).join(",")}}`;
}

export function sortJsonKeys(node: JsonNode): JsonNode {
  if ("raw" in node) return node;
  if ("items" in node) return { items: node.items.map(sortJsonKeys) };
  const members = node.members.map(([key, value]): [string, JsonNode] => [key, sortJsonKeys(value)]);
  const nameOf = ([key]: [string, JsonNode]): string => JSON.parse(key);
  return { members: members.sort((a, b) => Number(nameOf(a) > nameOf(b)) - Number(nameOf(a) < nameOf(b))) };
}

export const jsonString = (text: string): JsonNode => ({ raw: JSON.stringify(text) });

/** Creates an object from names and values. If a name occurs twice, the later value counts. */
export function jsonObject(entries: Iterable<readonly [name: string, value: JsonNode]>): JsonNode {
  const members = [...new Map(entries)];
  return { members: members.map(([name, value]) => [JSON.stringify(name), value]) };
}

/** Returns a value as plain text. Null becomes an empty text, and a string loses its quotes. */
export function plainText(node: JsonNode | undefined): string {
  if (!node || ("raw" in node && node.raw === "null")) return "";
  if ("raw" in node) return node.raw.startsWith('"') ? JSON.parse(node.raw) : node.raw;
  return minifyJson(node);
}
