import { parseKeywords } from "../kit/forms/doc-keywords.js";
import { SavedTexts, type SavedTextsRules } from "../kit/forms/saved-texts.js";
import type { RpcInputs } from "../kit/rpc.js";
import { type StoredConfig, saveConfig } from "./save-config.js";
import { sendOnClose } from "./send-on-close.js";

type WholeRule = Pick<SavedTextsRules, "isWhole">;

/**
 * The texts of settings that aren't saved yet, by setting. A text that is only a part of a setting has a name such as
 * "cloud/workersUrl". It isn't sent when the page closes, so after a reload it is still unsaved in its field.
 */
export const settingTexts = new SavedTexts("settings");

type TextSetting =
  | "claudeBaseDir"
  | "cloudflareAccountId"
  | "googleOAuthClientId"
  | "projectBrowseStartPath"
  | "reviewBaseUrl"
  | "rirorazServerPath"
  | "studioBaseUrl";

/** Returns what a field needs for a setting that is a text. An empty text removes the setting. */
export function textSetting(config: StoredConfig, key: TextSetting, rules: WholeRule = {}) {
  const sendLast = (text: string) => sendOnClose("config", "set", { key, value: text || undefined });
  return {
    text: settingTexts.textOf(key, { ...rules, sendLast }),
    stored: config[key] ?? "",
    onSave: (text: string) => saveConfig(key, text || undefined),
  };
}

export type ProjectChange = Omit<RpcInputs["project"]["updateMeta"], "slug">;

interface ProjectTextRules extends WholeRule {
  /** Returns the change to the project's record that stores a typed text. */
  changeOf: (text: string) => ProjectChange;
  save: (change: ProjectChange) => Promise<unknown>;
}

/** The texts of project settings that aren't saved yet, by project and field. */
const projectTexts = new SavedTexts("project-settings");

/** Like `textSetting`, but for a text in a project's record. */
export function projectText(project: string, name: string, { changeOf, save, ...rules }: ProjectTextRules) {
  const change = (text: string, began: string) => ({ ...changeOf(text), began: changeOf(began) });
  const sendLast = (text: string, began: string) =>
    sendOnClose("project", "updateMeta", { slug: project, ...change(text, began) });
  return {
    text: projectTexts.textOf(`${project}/${name}`, { ...rules, isMerged: true, sendLast }),
    onSave: (text: string, began: string) => save(change(text, began)),
  };
}

/**
 * Returns what a field for the project's keywords needs. They can be changed in the project's settings and on its
 * cards.
 */
export function projectKeywords(project: string, save: ProjectTextRules["save"]) {
  const changeOf = (text: string) => ({ context7Keywords: parseKeywords(text) });
  return projectText(project, "keywords", { changeOf, save });
}
