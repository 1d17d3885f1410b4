/** Always returns the US format, because these texts are also sent to people with other language settings. */
export function usDollars(amount: number | null): string {
  return amount === null ? "—" : amount.toLocaleString("en-US", { style: "currency", currency: "USD" });
}

export function timesText(ratio: number | null): string {
  return ratio === null ? "—" : `${ratio.toFixed(2)}x`;
}
