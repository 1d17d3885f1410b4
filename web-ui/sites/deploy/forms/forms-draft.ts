import type { ConfirmedForm, ScannedForm } from "../../../../common/deploy/forms.js";
import { ownValue } from "../../../../common/json.js";
import { isEmailAddress } from "../../../../common/mail/is-email-address.js";

/** A form that the scan of the pages has missed. */
export interface AddedForm {
  page: string;
  label: string;
  recipient: string;
}

/** What somebody has put into the list of forms and not confirmed yet. */
export interface FormsDraft {
  /** For the scanned forms that name nobody, by `formName`. */
  recipients: Readonly<Record<string, string>>;
  added: readonly AddedForm[];
  /** The next one, while it is being typed. */
  entry: AddedForm | null;
}

export const NEW_FORM: AddedForm = { page: "", label: "", recipient: "" };

export const NOTHING_TYPED: FormsDraft = { recipients: {}, added: [], entry: null };

export const formName = ({ page, action, key }: ScannedForm, position: number): string =>
  JSON.stringify([position, page, action, key]);

/** The step must not pass by itself meanwhile, though the scan has found no forms. */
export const isAddingForms = ({ added, entry }: FormsDraft): boolean => entry !== null || added.length > 0;

export function isCompleteForm({ page, label, recipient }: AddedForm): boolean {
  return page.trim() !== "" && label.trim() !== "" && isEmailAddress(recipient.trim());
}

/** Somebody has begun with a new form, and nobody could send it yet. */
export const isHalfTyped = ({ entry }: FormsDraft): boolean =>
  entry !== null && Object.values(entry).some((text) => text.trim() !== "") && !isCompleteForm(entry);

/** The list as it stands, with whatever is still missing in it. A form that is filled in counts as added. */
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
