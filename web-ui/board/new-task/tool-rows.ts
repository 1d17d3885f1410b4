import type { RpcOutputs } from "../../kit/rpc.js";
import type { CheckRow } from "../../shell/cards/check-list.js";

const mcpTags: Record<string, string> = {
  project: "project",
  "user-settings": "settings",
  "claude-cli": "active",
};

export function commandRows(commands: RpcOutputs["board"]["listAvailableCommands"] = []): CheckRow[] {
  return commands.map(({ name, source, plugin, description }) => ({
    value: name,
    label: `/${name}`,
    tag: source === "project" ? "project" : plugin,
    description,
  }));
}

export function mcpRows(servers: RpcOutputs["board"]["listAvailableMcps"] = []): CheckRow[] {
  return servers.map(({ name, source }) => ({ value: name, label: name, tag: mcpTags[source] ?? "global" }));
}
