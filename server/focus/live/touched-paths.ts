import { isObject, parseJson } from "../../../common/json.js";

/** The files that an agent names in the calls of its tools, reading ones included. */
export function touchedPathsFromTranscript(text: string): string[] {
  const paths: string[] = [];
  for (const line of text.split("\n")) {
    if (!line.includes('"tool_use"')) continue;
    const entry = parseJson(line);
    const message = isObject(entry) && entry.type === "assistant" && isObject(entry.message) && entry.message;
    if (!message || !Array.isArray(message.content)) continue;
    for (const item of message.content.filter(isObject)) {
      if (item.type !== "tool_use" || !isObject(item.input)) continue;
      const { file_path, notebook_path } = item.input;
      for (const path of [file_path, notebook_path]) if (typeof path === "string" && path) paths.push(path);
    }
  }
  return paths;
}
