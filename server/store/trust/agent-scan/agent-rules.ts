import { isObject, type JsonObject } from "../../../../common/json.js";

/** Agent settings that name a program or pass values to one. */
export const PROGRAM_KEYS = [
  "env",
  "apiKeyHelper",
  "awsAuthRefresh",
  "awsCredentialExport",
  "gcpAuthRefresh",
  "otelHeadersHelper",
  "proxyAuthHelper",
  "policyHelper",
  "statusLine",
  "subagentStatusLine",
  "fileSuggestion",
  "processWrapper",
  "spellcheck",
  "sandbox.ripgrep",
  "sandbox.bwrapPath",
  "sandbox.socatPath",
] as const;

/** Agent settings that let the agent do more without asking. */
export const PERMISSION_KEYS = [
  "permissions.allow",
  "permissions.additionalDirectories",
  "permissions.defaultMode",
  "enableAllProjectMcpServers",
  "enabledMcpjsonServers",
  "enabledPlugins",
  "extraKnownMarketplaces",
  "agent",
  "skillOverrides",
  "allowedMcpServers",
  "allowedHttpHookUrls",
  "httpHookAllowedEnvVars",
  "disableAllHooks",
  "autoMode",
  "autoMemoryDirectory",
  "skipDangerousModePermissionPrompt",
  "skipAutoPermissionPrompt",
  "skipWebFetchPreflight",
  "sandbox.allowAppleEvents",
  "sandbox.allowUnsandboxedCommands",
  "sandbox.autoAllowBashIfSandboxed",
  "sandbox.excludedCommands",
  "sandbox.enableWeakerNestedSandbox",
  "sandbox.enableWeakerNetworkIsolation",
  "sandbox.ignoreViolations",
  "sandbox.filesystem.allowRead",
  "sandbox.filesystem.allowWrite",
  "sandbox.network.allowedDomains",
  "sandbox.network.allowAllUnixSockets",
  "sandbox.network.allowUnixSockets",
  "sandbox.network.allowLocalBinding",
  "sandbox.network.allowMachLookup",
  "sandbox.network.httpProxyPort",
  "sandbox.network.socksProxyPort",
] as const;

/** Protections that only matter if a folder switches them off. */
export const PROTECTION_KEYS = ["sandbox.enabled", "sandbox.failIfUnavailable"] as const;

export const SKILL_KEYS = ["hooks", "mcpServers", "allowed-tools"] as const;
export const AGENT_KEYS = [...SKILL_KEYS, "permissionMode"] as const;

export const WHEN_USED = "applies when Claude uses this agent or skill";
export const WHEN_COMMAND_USED = "applies when Claude uses this command";

/** Returns a nested value. Ignores inherited keys. */
export function valueAt(settings: JsonObject, dottedKey: string): unknown {
  return dottedKey
    .split(".")
    .reduce<unknown>(
      (value, name) => (isObject(value) && Object.hasOwn(value, name) ? value[name] : undefined),
      settings,
    );
}

/** Checks whether a setting has any effect. An empty list has none, but 0 and true do. */
export function counts(value: unknown): boolean {
  if (value === undefined || value === null || value === false || value === "") return false;
  return typeof value !== "object" || Object.keys(value).length > 0;
}

export function shownValue(value: unknown): string {
  return typeof value === "string" ? value : (JSON.stringify(value) ?? "");
}
