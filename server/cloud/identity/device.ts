import { createHash, randomUUID } from "node:crypto";
import { hostname } from "node:os";
import { loadConfig, updateConfig } from "../../store/config.js";

const MAX_DEVICE_TEXT = 59;

export const deviceLabel = (): string => hostname();

/** Returns the same id in all processes of this machine, even if several ask at once. */
export async function getDeviceId(): Promise<string> {
  const known = (await loadConfig()).cloud?.deviceId;
  if (known) return known;
  const config = await updateConfig((config) => {
    if (config.cloud?.deviceId) return;
    const cloud = config.cloud ?? { enabled: false, workersUrl: "", mcpTransport: "http" as const };
    config.cloud = { ...cloud, deviceId: randomUUID() };
  });
  return config.cloud?.deviceId ?? randomUUID();
}

/** Adds the start of the machine's id to its name, because another machine may have the same name. */
export function deviceText(deviceId: string, label: string): string {
  const id = deviceId.replaceAll("-", "").slice(0, 8);
  const name = label
    .trim()
    .slice(0, MAX_DEVICE_TEXT - id.length - 1)
    .trim();
  return name ? `${name} ${id}` : id;
}

/**
 * Returns a different id for each organization. With the same id, each organization's token would revoke the other's.
 */
export function organizationDeviceId(deviceId: string, organization: string): string {
  return createHash("sha256").update(`${deviceId}\n${organization}`).digest("hex").slice(0, 40);
}
