/*
 * Checks the conversions between stored records and the forms' drafts: what is sent when card
 * defaults are saved, how a template fills its editor, and when a draft counts as complete enough
 * to save.
 */
import { describe, expect, it } from "vitest";
import { builtinCardDefaults, mergeCardDefaults } from "../../../common/card-defaults.js";
import { defaultsToSave } from "./stored-defaults.js";
import { draftOf, templateInput } from "./template-draft.js";

it("saves card defaults together with the stored values that the edit started from", () => {
  const began = mergeCardDefaults({ effort: "max" }, null);
  const { value, began: before } = defaultsToSave(
    { began, value: { ...began, effort: "low" } },
    { effort: "max" },
  );
  // The model wasn't edited, yet it is saved too: the value covers each option that the form
  // shows.
  expect(value).toMatchObject({ effort: "low", model: began.model });
  // The base branch isn't saved here, because it has a control of its own.
  expect(value).not.toHaveProperty("baseRef");
  // The model is missing here because the record passed as the second argument stores just the
  // effort.
  expect(before).toEqual({ effort: "max" });
});

describe("a template", () => {
  it("shows the built-in defaults for options that it doesn't set", () => {
    const old = { id: "a", name: "QA", prompt: "Test", skills: [], options: { planMode: false } };
    expect(draftOf(old)).toMatchObject({ ...builtinCardDefaults, planMode: false });
  });

  // The spaces around the name and the blank group are deliberate: they show that the name is
  // trimmed and a blank group becomes null, while the prompt keeps its line breaks.
  const draft = { ...draftOf(null), name: " QA ", prompt: "\nTest it.\n", group: "  " };

  it("is saved with its prompt as typed", () => {
    expect(templateInput(draft)).toMatchObject({ name: "QA", prompt: "\nTest it.\n", group: null });
    expect(templateInput({ ...draft, group: " Dev " })?.group).toBe("Dev");
  });

  it.each([{ name: "  " }, { prompt: " \n" }])("isn't saved with %o", (blank) => {
    expect(templateInput({ ...draft, ...blank })).toBeNull();
  });
});
