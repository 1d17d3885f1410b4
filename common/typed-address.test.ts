import { expect, it } from "vitest";
import { typedAddress } from "./typed-address.js";

it.each([
  [" acme.example ", "https://acme.example"],
  ["acme.example:8443/shop?a=b.c", "https://acme.example:8443/shop?a=b.c"],
  ["http://acme.example", "http://acme.example"],
  ["acme", undefined],
  ["ann.lee@acme.example", undefined],
  ["no address. None", undefined],
])("reads the typed address %j as %j", (typed, address) => {
  expect(typedAddress.safeParse(typed).data).toBe(address);
});
