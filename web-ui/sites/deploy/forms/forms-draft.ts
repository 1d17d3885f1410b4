import type { ConfirmedForm, ScannedForm } from "../../../../common/deploy/forms.js";
import { isObject, ownEntries, ownValue, parseJson } from "../../../../common/json.js";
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

export const formName = ({ page, action, key }: ScannedForm, position: number): string =>
  JSON.stringify([position, page, action, key]);

/** As it lies among the texts that nobody has sent. */
export function readFormsDraft(text: string): FormsDraft {
  const stored = parseJson(text);
  const { recipients, added, entry } = isObject(stored) ? stored : {};
  return {
    recipients: Object.fromEntries(ownEntries(recipients).map(([name, typed]) => [name, String(typed)])),
    added: Array.isArray(added) ? added.filter(isObject).map(asAdded) : [],
    entry: isObject(entry) ? asAdded(entry) : null,
  };
}

function asAdded({ page, label, recipient }: Record<string, unknown>): AddedForm {
  return { page: String(page ?? ""), label: String(label ?? ""), recipient: String(recipient ?? "") };
}

/** Empty when nothing is typed. */
export function writeFormsDraft(draft: FormsDraft): string {
  const isEmpty = Object.keys(draft.recipients).length === 0 && !isAddingForms(draft);
  return isEmpty ? "" : JSON.stringify(draft);
}

/** The step must not pass by itself meanwhile, though the scan has found no forms. */
export const isAddingForms = ({ added, entry }: FormsDraft): boolean => entry !== null || added.length > 0;

export function isCompleteForm({ page, label, recipient }: AddedForm): boolean {
  return page.trim() !== "" && label.trim() !== "" && isEmailAddress(recipient.trim());
}

/** The list as it stands, with whatever is still missing in it. */
export function listedForms(scanned: readonly ScannedForm[], draft: FormsDraft): ConfirmedForm[] {
  return [
    ...scanned.map((form, position): ConfirmedForm => {
      const typed = ownValue(draft.recipients, formName(form, position));
      return { ...form, confirmedRecipient: (typed ?? form.recipient ?? "").trim(), source: "scan" };
    }),
    ...draft.added.map(
      ({ page, label, recipient }): ConfirmedForm => ({
        ...{ page: page.trim(), label: label.trim(), action: "", service: "unknown" },
        ...{ recipient: null, key: null, confirmedRecipient: recipient.trim(), source: "added" },
      }),
    ),
  ];
}
