import { COMMANDS, type CommandRow } from "./command-table.js";
import type { CommandCall } from "./parser.js";

/**
 * Returns a call that needs no parser: a command without further words, or a hook as our own settings write it. Null
 * for all other calls.
 */
export function plainCall(words: readonly string[]): CommandCall | null {
  const row = COMMANDS.find(({ path }) => path && `${words.slice(0, 2).join(" ")} `.startsWith(`${path} `));
  if (!row || row.arguments) return null;
  const rest = words.slice(row.path.split(" ").length);
  if (!row.isHook) return rest.length === 0 && !row.options ? { row, input: [] } : null;
  const options = plainOptions(row, rest);
  return options && { row, input: [options] };
}

/**
 * Returns the options in the words. Null unless the words are pairs of known options and their values, and include all
 * required options.
 */
function plainOptions(row: CommandRow, words: readonly string[]): Record<string, string> | null {
  const options: Record<string, string> = {};
  for (let at = 0; at < words.length; at += 2) {
    const value = words[at + 1];
    if (value === undefined || !row.options?.some(({ flags }) => flags.startsWith(`${words[at]} `)))
      return null;
    options[camelCase(words[at] ?? "")] = value;
  }
  const isComplete = row.options?.every(
    ({ flags, isRequired }) => !isRequired || Object.hasOwn(options, camelCase(flags.split(" ")[0] ?? "")),
  );
  return isComplete ? options : null;
}

function camelCase(flag: string): string {
  return flag.replace(/^--/, "").replace(/-(.)/g, (_, letter: string) => letter.toUpperCase());
}
