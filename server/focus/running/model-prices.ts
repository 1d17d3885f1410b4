interface Price {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

const price = (input: number, output: number, cacheRead: number, cacheWrite: number): Price => ({
  input,
  output,
  cacheRead,
  cacheWrite,
});

/** The prices in US dollars per million tokens: for input, output, and reading and writing the cache. */
const MODEL_PRICES = new Map([
  ["claude-fable-5-1", price(10, 50, 0.25, 12.5)],
  ["claude-opus-5-5", price(4, 20, 0.2, 5)],
  ["claude-sonnet-5-5", price(2, 10, 0.1, 2.5)],
  ["claude-haiku-5-5", price(0.1, 0.5, 0.01, 0.125)],
  ["claude-opus-5", price(5, 25, 0.5, 6.25)],
  ["claude-opus-4-8", price(5, 25, 0.5, 6.25)],
  ["claude-opus-4-7", price(5, 25, 0.5, 6.25)],
  ["claude-opus-4-6", price(5, 25, 0.5, 6.25)],
  ["claude-sonnet-5", price(2, 10, 0.2, 2.5)],
  ["claude-sonnet-4-6", price(3, 15, 0.3, 3.75)],
  ["claude-sonnet-4-5", price(3, 15, 0.3, 3.75)],
  ["claude-haiku-4-5", price(1, 5, 0.1, 1.25)],
  ["claude-fable-5", price(10, 50, 1, 12.5)],
]);

/** The agent's short names for the newest model of each kind. */
const ALIASES = new Map([
  ["opus", "claude-opus-5-5"],
  ["sonnet", "claude-sonnet-5-5"],
  ["haiku", "claude-haiku-5-5"],
  ["fable", "claude-fable-5-1"],
]);

export interface UsedTokens {
  model: string | null;
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens: number;
  cacheCreationTokens: number;
}

/** Returns the cost of the tokens in US dollars. Null if the model's price is unknown. */
export function modelCostUsd(used: UsedTokens): number | null {
  const price = MODEL_PRICES.get(normalizeModelId(used.model ?? ""));
  if (!price) return null;
  const millionths =
    used.inputTokens * price.input +
    used.outputTokens * price.output +
    used.cacheReadTokens * price.cacheRead +
    used.cacheCreationTokens * price.cacheWrite;
  return millionths / 1_000_000;
}

/**
 * Replaces short names, and removes the context size and the date: "claude-opus-5-20260301[1m]" becomes
 * "claude-opus-5".
 */
function normalizeModelId(model: string): string {
  const name = model
    .toLowerCase()
    .replace(/\[[^[\]]*\]$/, "")
    .replace(/-\d{8}$/, "");
  return ALIASES.get(name) ?? name;
}
