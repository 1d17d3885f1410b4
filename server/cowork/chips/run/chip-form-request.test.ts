/*
 * Checks how a filled-in form becomes the request text and the files for a run, and which message
 * each kind of bad input gets. All cases share one set of fields, and `build` fills in the parts
 * of the form that a case leaves out.
 */
import { expect, it } from "vitest";
import { buildChipFormRequest } from "./chip-form-request.js";

/**
 * Three file fields are needed to pass the total limit: 3 × 9 MB is 27 MB, though each file stays
 * under 10 MB.
 */
const fields = [
  { id: "who", label: "Who", type: "text" },
  { id: "count", label: "Count", type: "number" },
  { id: "tone", label: "Tone", type: "choice", options: ["warm", "dry"] },
  { id: "places", label: "Places", type: "multichoice", options: ["a", "b"] },
  { id: "when", label: "When", type: "daterange" },
  ...["one", "two", "three"].map((id) => ({ id, label: id, type: "file" })),
];
const build = (values: Record<string, unknown>, files: [string, string, string][] = [], note = "") => {
  const uploads = files.map(([fieldId, name, base64]) => ({ fieldId, name, base64 }));
  return buildChipFormRequest(fields, { values, files: uploads, note }, "/run");
};
const large = (bytes: number) => Buffer.alloc(bytes, 1).toString("base64");

it("turns a form into a request", () => {
  const values = {
    who: " Ada ",
    count: 5,
    tone: "",
    places: ["b", "a"],
    when: { from: "2026-02-01", to: "2026-02-28" },
  };
  const built = build(values, [["one", "a b.txt", "YQ=="]], " More ");
  // Text is trimmed, the empty choice gets no line, and places keep the order in which they were
  // picked. "YQ==" decodes to "a".
  expect(built).toEqual({
    request:
      "Who: Ada\nCount: 5\nPlaces: b, a\nWhen: 2026-02-01 to 2026-02-28\none: /run/input/one/a b.txt\n\nAnything else:\nMore",
    files: [{ relPath: "input/one/a b.txt", bytes: Buffer.from("a") }],
  });
  // A note alone is enough, and no blank lines precede it.
  expect(build({}, [], "x")).toMatchObject({ request: "Anything else:\nx" });
});

// The table calls `build` before any of its tests run. `JSON.parse` makes `__proto__` an ordinary
// key, whereas an object literal would set the prototype. February 30 has the right pattern but
// isn't a real date.
it.each<[string, ReturnType<typeof build>]>([
  ["Fill in the form first.", build({ who: " " })],
  ["There is no field called constructor.", build(JSON.parse('{"constructor": 1}'))],
  ["There is no field called __proto__.", build(JSON.parse('{"__proto__": 1}'))],
  ["Count must be a number.", build({ count: "5" })],
  ["Tone isn't one of the choices.", build({ tone: "loud" })],
  ["Places has a choice that isn't offered.", build({ places: ["c"] })],
  ["When isn't one of the ranges offered.", build({ when: { preset: "constructor" } })],
  ["When needs dates like 2026-09-30.", build({ when: { from: "2026-02-30", to: "2026-03-01" } })],
  ["When must end on or after the day it starts.", build({ when: { from: "2026-03-02", to: "2026-03-01" } })],
  ["one takes a file, not a value.", build({ one: null })],
  ["Who doesn't take a file.", build({}, [["who", "a", "YQ=="]])],
  ["one: that file name isn't allowed.", build({}, [["one", "..", "YQ=="]])],
  ["one couldn't be read.", build({}, [["one", "a", "YQ="]])],
  ["one is empty.", build({}, [["one", "a", ""]])],
  ["one is over 10 MB.", build({}, [["one", "a", large(10 * 1024 * 1024 + 1)]])],
  [
    "The files are over 25 MB in all.",
    build(
      {},
      ["one", "two", "three"].map((id) => [id, "a", large(9 * 1024 * 1024)]),
    ),
  ],
])("refuses: %s", (error, built) => {
  expect(built).toEqual({ error });
});
