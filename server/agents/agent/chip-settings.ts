import { realpathSync } from "node:fs";
import { join, resolve } from "node:path";
import { replaceFile } from "../../lib/atomic-write.js";
import { claudeConfigDir } from "../../lib/claude-config-dir.js";
import { assertPlainName } from "../../lib/plain-name.js";
import { cliInvocation, hasCliCommand } from "../../lib/self-invocation.js";
import { conversationDays } from "../../store/conversation-days.js";
import { ensureDir } from "../../store/json-file.js";
import { getDataDir } from "../../store/paths.js";
import type { HookGroup } from "./agent-hooks.js";
import { cliMcpServerEntry } from "./mcp-entries.js";

/** The MCP servers that chips can use. Each `command` is one of Plenara's own. */
const CHIP_MCP_SERVERS = [
  { name: "gmail_drafts", command: "gmail-draft-mcp", tools: ["create_draft"] },
  {
    name: "marketing_tools",
    command: "marketing-tools-mcp",
    tools: [
      "ads_budget_split",
      "social_schedule",
      "social_copy_check",
      "email_plan_volume",
      "email_html_check",
      "content_counts",
    ],
  },
].map((server) => ({ ...server, tools: server.tools.map((tool) => `mcp__${server.name}__${tool}`) }));

/** The only tools that a chip can have. */
export const ALLOWED_CHIP_TOOLS: readonly string[] = [
  "Read",
  "Write",
  "Edit",
  "Glob",
  "Grep",
  "WebSearch",
  "WebFetch",
  ...CHIP_MCP_SERVERS.flatMap(({ tools }) => tools),
];

/** Tools that act on one of the user's accounts. */
export const ACCOUNT_TOOLS: readonly string[] = ["mcp__gmail_drafts__create_draft"];

const LOCAL_HOSTS = [
  "localhost",
  "metadata",
  "127.0.0.1",
  "0.0.0.0",
  "[::1]",
  "169.254.169.254",
  "100.100.100.200",
  "[fd00:ec2::254]",
  "metadata.google.internal",
  ...[".local", ".localhost", ".lan", ".internal", ".home.arpa", ".localdomain"].map(
    (suffix) => `*${suffix}`,
  ),
];

const CREDENTIALS = [
  ".ssh/**",
  ".aws/**",
  ".config/gcloud/**",
  ".gnupg/**",
  ".plenara-release.env",
  ".claude.json",
  ".claude/**",
  "Library/Keychains/**",
  ".netrc",
  ".npmrc",
  ".config/gh/**",
  ".git-credentials",
  ".docker/config.json",
  ".kube/**",
  ".config/wrangler/**",
  ".wrangler/**",
  ".pn-brains/**",
  ".config/op/**",
  ".pgpass",
  // The profile of a browser in which the user is signed in to Google.
  ".cache/chrome-devtools-mcp/**",
  "snap/*/common/plenara/**",
];

const OWN_DATA = [
  "config.json*",
  "org-connections.json",
  "sites.json",
  "quellan-session*",
  "google/**",
  "wp-deploy-creds/**",
  "mcp-overrides/**",
  "buffers/**",
  "inbox/**",
  "projects/**",
  "focus/**",
  "chip-settings/**",
  "backups/**",
  "*.log",
  "server.out",
  "runs/**",
  "skerrow-removal-backups/**",
  "coworker/**",
  "gdoc-exports/**",
];

/** Returns what a chip's agent must not access, as permission rules of the agent. */
export function chipDenyRules(): string[] {
  return [
    "Edit(.git)",
    "Edit(.git/**)",
    "Edit(.claude/**)",
    ...LOCAL_HOSTS.map((host) => `WebFetch(domain:${host})`),
    "Read(**/.env*)",
    "Read(**/*.pem)",
    "Read(**/*.key)",
    ...CREDENTIALS.map((path) => `Read(~/${path})`),
    // The agent's own credentials, which may be outside of the home folder.
    ...bothNames(claudeConfigDir()).map((folder) => `Read(/${folder}/**)`),
    ...bothNames(getDataDir()).flatMap((folder) => OWN_DATA.map((path) => `Read(/${folder}/${path})`)),
  ];
}

/** Returns a folder's path, and its real path if a link leads there. Rules compare paths as text, so they need both. */
export function bothNames(folder: string): string[] {
  const path = resolve(folder);
  try {
    return [...new Set([path, realpathSync(path)])];
  } catch {
    return [path];
  }
}

export async function writeChipSettings(
  id: string,
  settings: { hooks?: Record<string, HookGroup[]> } = {},
  extraDenyRules: readonly string[] = [],
): Promise<string> {
  return writeChipFile(id, ".json", {
    ...settings,
    permissions: {
      deny: [...chipDenyRules(), ...extraDenyRules],
      // This setting protects the folders of other runs. A rule against them would also block this run's own folder.
      blockReadsOutsideWorkingDirectories: true,
    },
    skillOverrides: { "auto-mode-setup": "off" },
    cleanupPeriodDays: await conversationDays(),
  });
}

/** Returns the flags for the MCP servers that a chip's tools need. Empty if they need none. */
export async function chipMcpConfigArgs(id: string, tools: readonly string[]): Promise<string[]> {
  const needed = CHIP_MCP_SERVERS.filter(
    (server) => hasCliCommand(server.command) && server.tools.some((tool) => tools.includes(tool)),
  );
  if (needed.length === 0) return [];
  const cli = cliInvocation();
  const mcpServers = Object.fromEntries(
    needed.map(({ name, command }) => [name, cliMcpServerEntry(cli, [command])]),
  );
  return ["--mcp-config", await writeChipFile(id, ".mcp.json", { mcpServers })];
}

async function writeChipFile(id: string, ending: ".json" | ".mcp.json", value: unknown): Promise<string> {
  const folder = join(getDataDir(), "chip-settings");
  const path = join(folder, `${assertPlainName(id, "chip run")}${ending}`);
  await ensureDir(folder);
  await replaceFile(path, `${JSON.stringify(value, null, 2)}\n`);
  return path;
}
