/** Formats dollars for the user's locale. Returns "—" for an unknown amount. */
export function formatAdsCurrency(amount: number | null): string {
  if (amount === null) return "—";
  return amount.toLocaleString(undefined, { style: "currency", currency: "USD", maximumFractionDigits: 2 });
}

export const grouped = (amount: number) => Math.round(amount).toLocaleString();
