/** The agent's plans, with the monthly price if it is the same for everybody. */
const plans: Readonly<Record<string, { label: string; price?: number }>> = {
  pro: { label: "Pro", price: 20 },
  max: { label: "Max", price: 100 },
  ultra: { label: "Ultra", price: 200 },
  team: { label: "Team" },
  enterprise: { label: "Enterprise" },
};

/**
 * The check for own keys keeps out names that every object inherits, such as "constructor", which
 * would otherwise return a function instead of a plan.
 */
const planOf = (id: string | null | undefined) => (id && Object.hasOwn(plans, id) ? plans[id] : undefined);

export const planLabel = (id: string | null | undefined) => planOf(id)?.label ?? "Unknown";

export function planSavingsNote(id: string | null | undefined): string {
  const plan = planOf(id);
  if (!plan)
    return "API-equivalent minus one seat at the Settings price over this range (plan not reported yet)";
  // Plans without a fixed price, such as Team, refer to the price in the Settings instead.
  const price = plan.price === undefined ? "at the Settings price" : `($${plan.price}/month)`;
  return `API-equivalent minus one ${plan.label} seat ${price} over this range`;
}
