/*
 * Checks the kit's controls and the plain functions behind them. Components are rendered to static
 * HTML, so effects and event handlers never run, and the checks search the markup as text. What
 * depends on clicks or focus is therefore not covered here.
 */
import { renderToStaticMarkup } from "react-dom/server";
import { describe, expect, it } from "vitest";
import { Avatar, initialsOf } from "./avatar.js";
import { cardAssigneeName, findCloudMemberByName } from "./cloud-member-rules.js";
import { DropdownMenu, sortMenuItems } from "./dropdown-menu.js";
import { webAddress } from "./external-link.js";
import { Field } from "./field.js";
import { Icon, type IconName } from "./icon.js";
import { Input } from "./input.js";
import { Select } from "./select.js";

/**
 * Reads the attribute from the first such tag that has it, or returns undefined. The space before
 * the name keeps "id" from matching the end of "data-id".
 */
const attribute = (html: string, tag: string, name: string) =>
  new RegExp(`<${tag}[^>]* ${name}="([^"]*)"`).exec(html)?.[1];

describe("Field", () => {
  it("connects its texts to the control by itself", () => {
    const html = renderToStaticMarkup(
      <Field label="Port" hint="A free one." help="For the page." error="In use.">
        <Input />
      </Field>,
    );
    const id = attribute(html, "input", "id");
    expect(id).toBeTruthy();
    expect(attribute(html, "label", "for")).toBe(id);
    // The error takes the place of the hint, so only two of the three texts describe the input.
    const described = attribute(html, "input", "aria-describedby")?.split(" ") ?? [];
    expect(described).toHaveLength(2);
    // An id without an element would leave the description silently empty.
    for (const part of described) expect(html).toContain(`id="${part}"`);
    expect(html).toContain("In use.");
    expect(html).not.toContain("A free one.");
    expect(attribute(html, "input", "aria-invalid")).toBe("true");
  });
});

describe("Select", () => {
  // `disabled` is the index of the option to disable; -1 matches none.
  const options = (count: number, disabled = -1) =>
    Array.from({ length: count }, (_, index) => (
      // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes.
      <option key={index} value={`v${index}`} disabled={index === disabled}>
        Option {index}
      </option>
    ));
  const empty = (
    <option key="empty" value="">
      None
    </option>
  );

  // The first two rows fix the boundary: beside an empty option, five others stay native and six
  // become searchable. The remaining rows have ten options, well past it, and must be native all
  // the same.
  it.each([
    ["5 options and an empty one", [empty, ...options(5)], {}, true],
    ["6 options and an empty one", [empty, ...options(6)], {}, false],
    ["a disabled option among ten", options(10, 3), {}, true],
    ["ten of which several can be chosen", options(10), { multiple: true, value: [] }, true],
    [
      "a group",
      <optgroup key="g" label="All">
        {options(10)}
      </optgroup>,
      {},
      true,
    ],
  ])("is native or searchable: %s", (_, children, props, isNative) => {
    const html = renderToStaticMarkup(
      <Select value="" onChange={() => {}} {...props}>
        {children}
      </Select>,
    );
    expect(html.includes("<select")).toBe(isNative);
    // The value "" belongs to the empty option, so its label must appear without a native list
    // too.
    if (!isNative) expect(html).toContain(">None<");
  });
});

describe("DropdownMenu", () => {
  it("lists dangerous items last, and renders nothing without items", () => {
    const item = (label: string, danger = false) => ({ label, danger, onSelect: () => {} });
    const { safe, dangerous } = sortMenuItems([
      item("Delete", true),
      item("Rename"),
      item("Archive", true),
      item("Copy"),
    ]);
    // Within each group the given order stays: "Delete" remains before "Archive".
    expect([...safe, ...dangerous].map(({ label }) => label)).toEqual([
      "Rename",
      "Copy",
      "Delete",
      "Archive",
    ]);
    expect(renderToStaticMarkup(<DropdownMenu trigger="Actions" items={[]} />)).toBe("");
  });
});

describe("people", () => {
  // The first and last words count, so "King" is skipped. The fox takes two UTF-16 units, so
  // `name[0]` would cut it in half.
  it.each([
    ["   ", ""],
    ["ada", "A"],
    ["Ada   Lovelace ", "AL"],
    ["Ada King Lovelace", "AL"],
    ["🦊 fox", "🦊F"],
  ])("have initials: %j", (name, initials) => {
    expect(initialsOf(name)).toBe(initials);
  });

  it("are found by name, or as the assignee of a card", () => {
    const ada = { name: " Ada ", quellanSub: "1" };
    expect(findCloudMemberByName([ada], "ADA")).toBe(ada);
    // A blank name finds nobody, not even a member whose name is blank too.
    expect(findCloudMemberByName([{ name: "" }], " ")).toBeNull();
    const bySub = new Map([["1", { name: "Ada" }]]);
    expect(cardAssigneeName({ primaryAssigneeSub: "1", assignee: "x" }, bySub)).toBe("Ada");
    expect(cardAssigneeName({ primaryAssigneeSub: "2", assignee: "x" }, bySub)).toBe("x");
    // The sub alone would lead to Ada. With this user id beside it, `ownerSubject` must not return
    // "1", so that the card's own name is used.
    const assigned = { primaryAssigneeUserId: 2, primaryAssigneeName: "Bo", primaryAssigneeSub: "1" };
    expect(cardAssigneeName(assigned, bySub)).toBe("Bo");
    expect(cardAssigneeName({}, bySub)).toBeNull();
    expect(renderToStaticMarkup(<Avatar name="Ada" />)).toContain('aria-label="Ada"');
  });
});

describe("Icon", () => {
  // Every plain object inherits "toString", so a careless lookup would find a function.
  // `JSON.parse` returns `any`, which gets the name past the `IconName` type.
  it("draws the same picture for two names, and nothing for an unknown name", () => {
    const draw = (name: IconName) => renderToStaticMarkup(<Icon name={name} />);
    expect(draw("email")).toBe(draw("envelope"));
    // Stored data may contain unknown names.
    expect(draw(JSON.parse('"toString"'))).toBe("");
  });
});

describe("webAddress", () => {
  it.each([
    ["/docs?a=1", "http://localhost:7890/docs?a=1"],
    ["https://example.org/x", "https://example.org/x"],
    ["mailto:a@example.org", null],
    ["javascript:alert(1)", null],
    ["http://[", null],
  ])("accepts only web addresses: %s", (url, address) => {
    expect(webAddress(url, "http://localhost:7890/")).toBe(address);
  });
});
