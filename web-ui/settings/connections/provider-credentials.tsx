import { SavedField } from "../../kit/forms/saved-field.js";
import { SecretField } from "../../kit/forms/secret-field.js";
import { changeConfig } from "../../shell/save-config.js";
import { settingTexts } from "../../shell/saved-settings.js";
import type { ConfiguredPaneProps } from "../dialog/panes.js";
import { SettingsSection } from "../dialog/settings-section.js";
import { type ProviderChange, withProvider } from "./change-provider.js";

const changeProvider = (change: ProviderChange) =>
  changeConfig("models", (stored) => withProvider(stored, change));

const vendors = [
  { provider: "anthropic", label: "Anthropic API key", placeholder: "sk-ant-…" },
  { provider: "openai", label: "OpenAI API key", placeholder: "sk-…" },
  { provider: "gemini", label: "Gemini API key", placeholder: "AIza…" },
] as const;

/** The API keys of the model vendors, and the user's own endpoint. */
export default function ProviderCredentials({ config }: ConfiguredPaneProps) {
  const providers = config.models?.providers;
  return (
    <SettingsSection title="Provider credentials">
      {vendors.map(({ provider, label, placeholder }) => (
        <SecretField
          key={provider}
          label={label}
          hint="Kept on this machine only."
          placeholder={placeholder}
          isHeld={!!providers?.[provider]?.apiKey}
          onSave={(value) => changeProvider({ provider, field: "apiKey", value })}
          onRemove={() => changeProvider({ provider, field: "apiKey", value: "" })}
        />
      ))}
      <SavedField
        label="Custom base URL"
        type="url"
        hint="Base URL for an OpenAI-compatible endpoint (e.g. Ollama, Azure, LiteLLM)."
        placeholder="http://localhost:11434/v1"
        text={settingTexts.textOf("models/customBaseUrl")}
        stored={providers?.custom?.baseUrl ?? ""}
        onSave={(value) => changeProvider({ provider: "custom", field: "baseUrl", value })}
      />
      <SecretField
        label="Custom API key (optional)"
        hint="Leave blank if the endpoint doesn't require a key."
        placeholder="(none)"
        isHeld={!!providers?.custom?.apiKey}
        onSave={(value) => changeProvider({ provider: "custom", field: "apiKey", value })}
        onRemove={() => changeProvider({ provider: "custom", field: "apiKey", value: "" })}
      />
    </SettingsSection>
  );
}
