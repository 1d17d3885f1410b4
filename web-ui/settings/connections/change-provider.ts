import type { AppConfig } from "../../../common/records/config.js";

export interface ProviderChange {
  provider: "anthropic" | "openai" | "gemini" | "custom";
  field: "apiKey" | "baseUrl";
  /** An empty one removes the field. */
  value: string;
}

/** The section `models` with one field changed; everything else in it stays. */
export function withProvider(stored: AppConfig["models"], { provider, field, value }: ProviderChange) {
  const before: Record<string, unknown> = { ...stored?.providers?.[provider] };
  const { [field]: _, ...others } = before;
  // An endpoint always has an address, be it an empty one.
  const changed = value || field === "baseUrl" ? { ...others, [field]: value } : others;
  const whole = provider === "custom" ? { baseUrl: "", ...changed } : changed;
  return { ...stored, providers: { ...stored?.providers, [provider]: whole } };
}
