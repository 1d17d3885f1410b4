/** As the user's own locale writes it; "—" for what nobody knows. */
export function formatAdsCurrency(amount: number | null): string {
  if (amount === null) return "—";
  return amount.toLocaleString(undefined, { style: "currency", currency: "USD", maximumFractionDigits: 2 });
}

export const grouped = (amount: number) => Math.round(amount).toLocaleString();
