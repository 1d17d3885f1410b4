/*
 * Checks the explanation a user gets when a new draft can't be sent to Google, for silence and for
 * a missing network.
 */
import { expect, it } from "vitest";
import { SilenceError } from "../../lib/outside-fetch.js";
import { getMailProvider } from "./mail-provider.js";

it.each([
  [
    "Google took the request and said nothing",
    new SilenceError(30_000),
    "Google did not answer, so the draft may be there already. Look in Gmail before you save it again.",
  ],
  ["there is no network", new TypeError("fetch failed"), "Google could not be reached."],
])("explains what happened to a new draft when %s", async (_, failure, error) => {
  // The given token replaces a connected account. The failure arrives as a result, so the test
  // compares a value and expects no rejection.
  const options = { getToken: async () => "token", fetch: () => Promise.reject(failure) };
  const provider = getMailProvider({}, options);
  expect(await provider.draftReply({ to: "ann@client.example", body: "Hello" })).toEqual({ error });
});
