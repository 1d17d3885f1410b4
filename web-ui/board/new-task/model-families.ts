/*
 * Assigns each model id to a family by pattern and turns an agent's models into select options in
 * which each family's models stand together.
 */
import type { SelectOption } from "../../kit/select-options.js";

/**
 * The first match wins. `^` binds only to `claude` and `gpt`, so "my-opus" is Claude too.
 */
const families: readonly (readonly [RegExp, string])[] = [
  [/^claude|opus|sonnet|haiku|fable/i, "Claude"],
  [/grok/i, "Grok"],
  [/gemini/i, "Gemini"],
  [/^gpt|codex/i, "GPT"],
  [/kimi/i, "Kimi"],
  [/glm/i, "GLM"],
  [/composer/i, "Cursor"],
];

export function modelFamily(id: string): string {
  return families.find(([pattern]) => pattern.test(id))?.[1] ?? "Other";
}

/** Returns an agent's models grouped by family, otherwise in the agent's own order. */
export function modelsByFamily(models: readonly { id: string; label: string }[]): SelectOption[] {
  const options = models.map(({ id, label }) => ({ value: id, label, secondary: modelFamily(id) }));
  // A `Set` keeps first-seen order: opus, grok, sonnet becomes opus, sonnet, grok.
  const order = [...new Set(options.map(({ secondary }) => secondary))];
  return order.flatMap((family) => options.filter(({ secondary }) => secondary === family));
}
