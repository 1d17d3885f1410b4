import { createHash, randomUUID } from "node:crypto";
import { hostname } from "node:os";
import { loadConfig, updateConfig } from "../../store/config.js";

const MAX_DEVICE_TEXT = 59;

export const deviceLabel = (): string => hostname();

/** The same for all processes of this machine, whichever asks first. */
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

/** The name of this machine and enough of its id to tell it from another of that name. */
export function deviceText(deviceId: string, label: string): string {
  const id = deviceId.replaceAll("-", "").slice(0, 8);
  const name = label
    .trim()
    .slice(0, MAX_DEVICE_TEXT - id.length - 1)
    .trim();
  return name ? `${name} ${id}` : id;
}

/** Tokens of two organizations for one device would revoke each other under one id. */
export function organizationDeviceId(deviceId: string, organization: string): string {
  return createHash("sha256").update(`${deviceId}\n${organization}`).digest("hex").slice(0, 40);
}
