/*
 * Takes the tool's traces out of texts that users also write in: hook commands in a settings JSON,
 * and a section or an import line in Markdown. The functions work on strings and touch no files,
 * so writing a result back is up to the caller. Next to the new text they report what was removed,
 * and the Markdown part returns its input unchanged with a reason if the tool is mentioned
 * elsewhere.
 */
import { isObject, parseJson } from "../../../common/json.js";

/** Returns the settings without the tool's hooks. Null if the text isn't a JSON object. */
export function stripSkerrowHooks(settingsText: string): { text: string; removed: number } | null {
  const settings = parseJson(settingsText);
  if (!isObject(settings)) return null;
  let removed = 0;
  const isOfTool = (hook: unknown) =>
    isObject(hook) && typeof hook.command === "string" && hook.command.includes(".skerrow/hooks/");
  const withoutTool = (group: unknown): unknown[] => {
    if (!isObject(group) || !Array.isArray(group.hooks)) return [group];
    const hooks = group.hooks.filter((hook) => !isOfTool(hook));
    // A group without the tool's hooks stays as it is, even if its list was empty before. Only a
    // group that the removal itself empties disappears.
    if (hooks.length === group.hooks.length) return [group];
    removed += group.hooks.length - hooks.length;
    return hooks.length > 0 ? [{ ...group, hooks }] : [];
  };
  const { hooks } = settings;
  const events = isObject(hooks)
    ? Object.fromEntries(
        Object.entries(hooks).map(([event, groups]) => [
          event,
          Array.isArray(groups) ? groups.flatMap(withoutTool) : groups,
        ]),
      )
    : hooks;
  const next = hooks === undefined ? settings : { ...settings, hooks: events };
  // The JSON is formatted anew even if `removed` is 0, so the text can differ from the input
  // without any hook being gone.
  return { text: `${JSON.stringify(next, null, 2)}\n`, removed };
}

export const mentionsSkerrow = (text: string) => /skerrow/i.test(text);

const REFERENCES = {
  alone: "CLAUDE.md references Skerrow outside a removable section; left for you to edit.",
  beside:
    "CLAUDE.md references Skerrow outside the section that would be removed, so removing it would leave the file silently wrong. Left for you to edit.",
};

export interface SectionRemoval {
  text: string;
  removed: boolean;
  /** Why the user has to edit the text by hand. Null if they don't. */
  unsafe: string | null;
}

/** Removes the tool's own section from a text, unless another part of the text mentions the tool, too. */
export function skerrowSectionLines(text: string): SectionRemoval {
  const kept: string[] = [];
  let removed = false;
  let sectionLevel: number | null = null;
  for (const line of text.split("\n")) {
    const [, marks = "", heading] = /^(#{1,6})\s+(.*)$/.exec(line) ?? [];
    if (heading !== undefined) {
      if (/^skerrow\b/i.test(heading.trim())) {
        // The outermost heading counts. With "### Skerrow tips" below "## Skerrow", the level
        // stays 2; at 3, a following "### More" would end the section too early.
        sectionLevel = sectionLevel === null ? marks.length : Math.min(sectionLevel, marks.length);
        removed = true;
        continue;
      }
      if (sectionLevel !== null && marks.length <= sectionLevel) sectionLevel = null;
    }
    if (sectionLevel !== null) continue;
    if (/^\s*@\.skerrow\/skerrow\.md\s*$/i.test(line)) removed = true;
    else kept.push(line);
  }
  if (!removed) return { text, removed, unsafe: mentionsSkerrow(text) ? REFERENCES.alone : null };
  const rest = kept.join("\n");
  if (mentionsSkerrow(rest)) return { text, removed: false, unsafe: REFERENCES.beside };
  return { text: `${rest.replace(/\n{3,}/g, "\n\n").trimEnd()}\n`, removed, unsafe: null };
}

/** Checks whether a rules file is only about the tool. */
export function isSkerrowRule(text: string): boolean {
  const body = text.replace(/^---\r?\n[\s\S]*?\r?\n---\r?\n?/, "");
  const lines = body.split("\n").filter((line) => line.trim() && !/^#{1,6}\s/.test(line));
  // `every` is true for an empty list, so a file of nothing but front matter and headings needs
  // the check of the length.
  return lines.length > 0 && lines.every(mentionsSkerrow);
}
