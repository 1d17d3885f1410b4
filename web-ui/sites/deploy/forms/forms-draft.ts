import type { ConfirmedForm, ScannedForm } from "../../../../common/deploy/forms.js";
import { ownValue } from "../../../../common/json.js";
import { isEmailAddress } from "../../../../common/mail/is-email-address.js";

/** A contact form that the scan of the pages didn't find. */
export interface AddedForm {
  page: string;
  label: string;
  recipient: string;
}

/** What the user has entered into the list of forms but not confirmed yet. */
export interface FormsDraft {
  /** The typed recipients of scanned forms that had none, by `formName`. */
  recipients: Readonly<Record<string, string>>;
  added: readonly AddedForm[];
  /** The new form that is being typed. */
  entry: AddedForm | null;
}

export const NEW_FORM: AddedForm = { page: "", label: "", recipient: "" };

export const NOTHING_TYPED: FormsDraft = { recipients: {}, added: [], entry: null };

export const formName = ({ page, action, key }: ScannedForm, position: number): string =>
  JSON.stringify([position, page, action, key]);

/** Whether the user is adding forms. The step must not pass by itself then, even if the scan found no forms. */
export const isAddingForms = ({ added, entry }: FormsDraft): boolean => entry !== null || added.length > 0;

export function isCompleteForm({ page, label, recipient }: AddedForm): boolean {
  return page.trim() !== "" && label.trim() !== "" && isEmailAddress(recipient.trim());
}

/** Whether the user has started to enter a new form that isn't complete yet. */
export const isPartlyTyped = ({ entry }: FormsDraft): boolean =>
  entry !== null && Object.values(entry).some((text) => text.trim() !== "") && !isCompleteForm(entry);

/**
 * Returns all forms as the user has entered them so far. Recipients may still be missing. A complete new form is
 * included even if the user hasn't pressed "Add".
 */
export function listedForms(scanned: readonly ScannedForm[], draft: FormsDraft): ConfirmedForm[] {
  return [
    ...scanned.map((form, position): ConfirmedForm => {
      const typed = ownValue(draft.recipients, formName(form, position));
      return { ...form, confirmedRecipient: (typed ?? form.recipient ?? "").trim(), source: "scan" };
    }),
    ...[...draft.added, ...(draft.entry && isCompleteForm(draft.entry) ? [draft.entry] : [])].map(
      ({ page, label, recipient }): ConfirmedForm => ({
        page: page.trim(),
        label: label.trim(),
        action: "",
        service: "unknown",
        recipient: null,
        key: null,
        confirmedRecipient: recipient.trim(),
        source: "added",
      }),
    ),
  ];
}
