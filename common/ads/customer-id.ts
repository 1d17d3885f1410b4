/** As Google Ads writes the id of an account. */
export function isCustomerId(text: string): boolean {
  return /^\d{3}-\d{3}-\d{4}$/.test(text);
}

/** Also without its dashes, as people type it. */
export function isTypedCustomerId(text: string): boolean {
  return /^\d{3}-?\d{3}-?\d{4}$/.test(text.trim());
}

export function digitsOf(id: string): string {
  return id.replace(/\D/g, "");
}

export function sameAccount(one: string, other: string): boolean {
  return digitsOf(one) === digitsOf(other);
}
