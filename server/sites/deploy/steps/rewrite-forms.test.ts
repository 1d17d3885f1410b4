/*
 * Feeds small pages to `rewriteForms` and checks both results: the rewritten HTML and the list of
 * forms. The table covers which addresses are replaced and how label, service and recipient are
 * found. The two tests after it cover the keys and the bytes that must survive.
 */
import { expect, it } from "vitest";
import { rewriteForms } from "./rewrite-forms.js";

/**
 * Matches an address with its key of 16 hex digits, so that a test can swap it for a fixed text
 * and needn't know the hash.
 */
const OWN = /\/_kelvaro\/forms\/[0-9a-f]{16}/g;

it.each<[string, string, string, object[]]>([
  [
    "a relay's address, in quotes or without",
    `<form name=A action='https://www.formsubmit.co/a%40b.example'></form><FORM data-endpoint=http://formsubmit.co/ajax/x/>`,
    `<form name=A action='#'></form><FORM data-endpoint=#>`,
    [
      { label: "A", service: "formsubmit", recipient: "a@b.example" },
      { label: "Form 2", service: "formsubmit", recipient: null },
    ],
  ],
  [
    "both addresses of a form",
    `<form data-endpoint="https://formsubmit.co/ajax/c@d.example" action="https://formsubmit.co/a@b.example">`,
    `<form data-endpoint="#" action="#">`,
    [{ service: "formsubmit", recipient: "a@b.example" }],
  ],
  [
    "the hosting's own",
    `<form id="B" action="/_kelvaro/forms/" data-recipient="a@b.example">`,
    `<form id="B" action="#" data-recipient="a@b.example">`,
    [{ label: "B", service: "kelvaro", recipient: "a@b.example" }],
  ],
  [
    "no other, and none in comments or scripts",
    `<!-- <form action="https://formsubmit.co/x"> --><script>"<form action='https://formsubmit.co/x'>"</script><form action="/search"><button>Find <b>it</b>\n now</button></form><form><input type=submit value="Go"></form>`,
    "",
    [
      { label: "Find it now", service: "unknown", action: "/search", key: null },
      { label: "Go", service: "unknown", action: "" },
    ],
  ],
])("replaces %s", async (_, page, expected, forms) => {
  const result = await rewriteForms("index.html", page);
  // An empty `expected` stands for a page that must come back unchanged.
  expect(result.html.replace(OWN, "#")).toBe(expected || page);
  expect(result.forms).toMatchObject(forms);
});

it("gives each form its own key, which stays the same", async () => {
  const form = '<form action="https://formsubmit.co/x"></form>';
  const keysOf = async (page: string) => (await rewriteForms(page, form + form)).forms.map(({ key }) => key);
  const keys = await keysOf("a.html");
  expect(await keysOf("a.html")).toEqual(keys);
  // Two equal forms on each of two pages must give four different keys, so both the page and the
  // position count.
  expect(new Set([...keys, ...(await keysOf("b.html"))]).size).toBe(4);
});

it("keeps all other bytes of a page, whatever its encoding", async () => {
  const bytes = Buffer.concat([
    Buffer.from('<form name="Gr\u00fc\u00dfe" action="https://formsubmit.co/x">'),
    Buffer.from([0xe4, 0xff, 0x80, 0x00]),
  ]).toString("latin1");
  // The last four bytes aren't valid UTF-8. Decoding and encoding the page as UTF-8 would change
  // them, while the label must still be decoded.
  const { html, forms } = await rewriteForms("a.html", bytes);
  expect(html.replace(OWN, "https://formsubmit.co/x")).toBe(bytes);
  expect(forms[0]?.label).toBe("Gr\u00fc\u00dfe");
});
