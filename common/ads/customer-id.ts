/** Whether a text is an account's id as Google Ads writes it, such as "123-456-7890". */
export function isCustomerId(text: string): boolean {
  return /^\d{3}-\d{3}-\d{4}$/.test(text);
}

/** Like `isCustomerId`, but also accepts an id without dashes, because people type it that way. */
export function isTypedCustomerId(text: string): boolean {
  return /^\d{3}-?\d{3}-?\d{4}$/.test(text.trim());
}

export function digitsOf(id: string): string {
  return id.replace(/\D/g, "");
}

export function sameAccount(one: string, other: string): boolean {
  return digitsOf(one) === digitsOf(other);
}
