/*
 * Checks how a draft of the forms step turns into the list of forms to confirm, and when the draft
 * counts as adding forms, as partly typed or as complete.
 */
import { expect, it } from "vitest";
import type { ScannedForm } from "../../../../common/deploy/forms.js";
import {
  type FormsDraft,
  formName,
  isAddingForms,
  isCompleteForm,
  isPartlyTyped,
  listedForms,
  NEW_FORM,
  NOTHING_TYPED,
} from "./forms-draft.js";

const scanned: ScannedForm = {
  ...{ page: "a.html", label: "Contact", action: "/send", service: "formsubmit" },
  ...{ recipient: "ann@acme.example", key: null },
};
/**
 * Has no scanned recipient, so the list must take it from what was typed in the draft.
 */
const nameless: ScannedForm = { ...scanned, label: "Order", recipient: null };
/**
 * The spaces around each text must be gone once the form is listed.
 */
const visit = { page: " b.html ", label: " Visit ", recipient: " eve@acme.example " };

it('lists scanned forms with their typed recipients, and new forms even if "Add" wasn\'t pressed', () => {
  const added = {
    ...{ page: "b.html", label: "Visit", action: "", service: "unknown", recipient: null, key: null },
    ...{ confirmedRecipient: "eve@acme.example", source: "added" },
  };
  // The position in `formName` must be the form's index in the scanned list. With 0 instead of 1,
  // the typed address wouldn't be found and the recipient would be listed as empty.
  const draft: FormsDraft = {
    recipients: { [formName(nameless, 1)]: "bob@acme.example " },
    ...{ added: [visit], entry: { ...visit, page: "c.html" } },
  };
  expect(listedForms([scanned, nameless], draft)).toEqual([
    { ...scanned, confirmedRecipient: "ann@acme.example", source: "scan" },
    { ...nameless, confirmedRecipient: "bob@acme.example", source: "scan" },
    added,
    { ...added, page: "c.html" },
  ]);
});

// An empty new form already counts as adding, because `entry` isn't null, but not as partly typed,
// because all its texts are blank. An entry stops being partly typed once it is complete.
it.each<[string, Partial<FormsDraft>, { isAdding: boolean; isHalf: boolean }]>([
  ["nothing", {}, { isAdding: false, isHalf: false }],
  ["an empty new form", { entry: NEW_FORM }, { isAdding: true, isHalf: false }],
  ["half of one", { entry: { ...NEW_FORM, label: "Visit" } }, { isAdding: true, isHalf: true }],
  ["a whole one", { entry: visit }, { isAdding: true, isHalf: false }],
  ["an added one", { added: [visit] }, { isAdding: true, isHalf: false }],
])("decides whether the step has to wait for a draft with %s", (_, typed, { isAdding, isHalf }) => {
  const draft = { ...NOTHING_TYPED, ...typed };
  expect([isAddingForms(draft), isPartlyTyped(draft)]).toEqual([isAdding, isHalf]);
});

it.each([
  [{ page: "a", label: "b", recipient: " ann@acme.example " }, true],
  [{ page: " ", label: "b", recipient: "ann@acme.example" }, false],
  [{ page: "a", label: "b", recipient: "ann" }, false],
])("accepts a new form only if it is complete: %o", (form, isComplete) =>
  expect(isCompleteForm(form)).toBe(isComplete),
);
