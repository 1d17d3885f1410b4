import { describe, expect, it } from "vitest";
import { builtinCardDefaults, mergeCardDefaults } from "../../../common/card-defaults.js";
import { defaultsToStore } from "./stored-defaults.js";
import { draftOf, templateInput } from "./template-draft.js";

describe("card defaults", () => {
  const form = { ...mergeCardDefaults(null, null), baseRef: "as it was", effort: "low" };

  it("keep what the form does not show as it is stored by now", () => {
    const stored = { baseRef: "develop", agent: "reviewer", skerrow: true, effort: "max" };
    expect(defaultsToStore(form, stored)).toEqual({ ...form, ...stored, effort: "low" });
    expect(defaultsToStore(form, { baseRef: "" }).baseRef).toBe("");
  });

  it("are whole where nothing is stored", () => {
    expect(defaultsToStore(form, undefined)).toEqual(form);
  });
});

describe("a template", () => {
  it("shows the options that it leaves open as they are built in", () => {
    const old = { id: "a", name: "QA", prompt: "Test", skills: [], options: { planMode: false } };
    expect(draftOf(old).options).toEqual({ ...builtinCardDefaults, planMode: false });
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
