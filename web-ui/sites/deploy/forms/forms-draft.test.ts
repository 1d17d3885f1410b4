import { expect, it } from "vitest";
import type { ScannedForm } from "../../../../common/deploy/forms.js";
import {
  type FormsDraft,
  formName,
  isAddingForms,
  isCompleteForm,
  listedForms,
  NEW_FORM,
  readFormsDraft,
  writeFormsDraft,
} from "./forms-draft.js";

const scanned: ScannedForm = {
  ...{ page: "a.html", label: "Contact", action: "/send", service: "formsubmit" },
  ...{ recipient: "ann@acme.example", key: null },
};
const nameless: ScannedForm = { ...scanned, label: "Order", recipient: null };

it("sends what was typed with what the scan has found, also after a reload", () => {
  const added = { page: " b.html ", label: " Visit ", recipient: " eve@acme.example " };
  const draft: FormsDraft = {
    recipients: { [formName(nameless, 1)]: "bob@acme.example " },
    ...{ added: [added], entry: NEW_FORM },
  };
  expect(readFormsDraft(writeFormsDraft(draft))).toEqual(draft);
  expect(listedForms([scanned, nameless], draft)).toEqual([
    { ...scanned, confirmedRecipient: "ann@acme.example", source: "scan" },
    { ...nameless, confirmedRecipient: "bob@acme.example", source: "scan" },
    {
      ...{ page: "b.html", label: "Visit", action: "", service: "unknown", recipient: null, key: null },
      ...{ confirmedRecipient: "eve@acme.example", source: "added" },
    },
  ]);
});

it("counts as empty again once nothing is left of it", () => {
  const nothing = readFormsDraft("");
  expect(isAddingForms(nothing)).toBe(false);
  expect(isAddingForms({ ...nothing, entry: NEW_FORM })).toBe(true);
  expect(isAddingForms({ ...nothing, added: [NEW_FORM] })).toBe(true);
  expect(writeFormsDraft(nothing)).toBe("");
  for (const damaged of ["{", "[]", '{"added":1,"entry":[]}'])
    expect(readFormsDraft(damaged)).toEqual(nothing);
});

it.each([
  [{ page: "a", label: "b", recipient: " ann@acme.example " }, true],
  [{ page: " ", label: "b", recipient: "ann@acme.example" }, false],
  [{ page: "a", label: "b", recipient: "ann" }, false],
])("takes a new form only whole: %o", (form, isComplete) => expect(isCompleteForm(form)).toBe(isComplete));
