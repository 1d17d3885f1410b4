import type { AppConfig } from "../../../common/records/config.js";

export interface ProviderChange {
  provider: "anthropic" | "openai" | "gemini" | "custom";
  field: "apiKey" | "baseUrl";
  /** An empty text removes the API key. */
  value: string;
}

/** Returns the section `models` with one field changed. */
export function withProvider(stored: AppConfig["models"], { provider, field, value }: ProviderChange) {
  const before: Record<string, unknown> = { ...stored?.providers?.[provider] };
  const { [field]: _, ...others } = before;
  // Keep an empty `baseUrl`, because the custom provider must have one.
  const changed = value || field === "baseUrl" ? { ...others, [field]: value } : others;
  const whole = provider === "custom" ? { baseUrl: "", ...changed } : changed;
  return { ...stored, providers: { ...stored?.providers, [provider]: whole } };
}
