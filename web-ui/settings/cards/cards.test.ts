import { describe, expect, it } from "vitest";
import { builtinCardDefaults, mergeCardDefaults } from "../../../common/card-defaults.js";
import { defaultsToSave } from "./stored-defaults.js";
import { draftOf, templateInput } from "./template-draft.js";

it("saves card defaults with what the editing began from, as far as somebody had chosen it", () => {
  const began = mergeCardDefaults({ effort: "max" }, null);
  const { value, began: before } = defaultsToSave(
    { began, value: { ...began, effort: "low" } },
    { effort: "max" },
  );
  expect(value).toMatchObject({ effort: "low", model: began.model });
  // Another control sets it.
  expect(value).not.toHaveProperty("baseRef");
  expect(before).toEqual({ effort: "max" });
});

describe("a template", () => {
  it("shows the options that it leaves open as they are built in", () => {
    const old = { id: "a", name: "QA", prompt: "Test", skills: [], options: { planMode: false } };
    expect(draftOf(old)).toMatchObject({ ...builtinCardDefaults, planMode: false });
  });

  const draft = { ...draftOf(null), name: " QA ", prompt: "\nTest it.\n", group: "  " };

  it("is stored with its prompt as typed", () => {
    expect(templateInput(draft)).toMatchObject({ name: "QA", prompt: "\nTest it.\n", group: null });
    expect(templateInput({ ...draft, group: " Dev " })?.group).toBe("Dev");
  });

  it.each([{ name: "  " }, { prompt: " \n" }])("is not stored with %o", (blank) => {
    expect(templateInput({ ...draft, ...blank })).toBeNull();
  });
});
