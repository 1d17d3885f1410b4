import type { RpcOutputs } from "../../kit/rpc.js";

type WriteBack = NonNullable<RpcOutputs["brand"]["writeBackStatus"]>;

/** Returns a text such as "#003 (Ocean)". Empty if there is no colour. */
export function colorText(color: string | null | undefined, name: string | null | undefined): string {
  if (!color) return "";
  return name ? `${color} (${name})` : color;
}

/**
 * Returns whether the brand guide was written into this machine's `branding.yml`, or why not. Null if there is nothing
 * to report.
 */
export function writeBackText({ status, at, backup }: WriteBack): string | null {
  const line = statusText(status, at);
  if (!line || !backup) return line;
  return `${line} Your previous file was saved as ${backup.slice(backup.lastIndexOf("/") + 1)}.`;
}

function statusText(status: WriteBack["status"], at: string): string | null {
  switch (status) {
    case "skipped-symlink":
      return "~/.claude/branding.yml is a link, so Plenara leaves it alone. It takes over once that link is removed.";
    case "written":
    case "unchanged": {
      const time = new Date(at).toLocaleTimeString(undefined, { hour: "numeric", minute: "2-digit" });
      return `Written to ~/.claude/branding.yml at ${time}.`;
    }
    case "skipped-no-guide":
      return "Add a brand guide to write ~/.claude/branding.yml.";
    default:
      return null;
  }
}

/** Adds the server's reason to a text that says what has failed. */
export function withReason(what: string, sentence: string): string {
  return `${what}: ${sentence}${/[.!?…]$/.test(sentence) ? "" : "."}`;
}
