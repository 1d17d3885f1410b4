import { z } from "zod";

/** A host name at the start of a text, without a scheme before it. Not the first part of an e-mail address. */
const BARE_HOST = /^[^\s/:?#@.]+\.[^\s/:?#@]+(?:[/:?#]|$)/;

/** A web address that a user has typed. Adds "https://" if it is missing, as in "acme.example". */
export const typedAddress = z
  .string()
  .trim()
  .transform((text) => (BARE_HOST.test(text) ? `https://${text}` : text))
  .pipe(z.url());
