/*
 * Lists a site's contact forms, both scanned and added by hand, and collects a valid recipient for
 * each before the run goes on. What the user types is one draft: recipients by form name, added
 * forms, and the new form being typed. `listedForms` combines it with the scan, and the inputs and
 * buttons write their part back through `change`. Reporting a wrong recipient takes the other way
 * out: after a question, it ends the run.
 */
import { useState } from "react";
import type { ConfirmedForm, ScannedForm } from "../../../../common/deploy/forms.js";
import { isEmailAddress } from "../../../../common/mail/is-email-address.js";
import { Button } from "../../../kit/button.js";
import { ConfirmDialog } from "../../../kit/confirm-dialog.js";
import { UnsavedMark } from "../../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../../kit/forms/use-draft.js";
import { Input } from "../../../kit/input.js";
import {
  type AddedForm,
  formName,
  isCompleteForm,
  isPartlyTyped,
  listedForms,
  NEW_FORM,
  NOTHING_TYPED,
} from "./forms-draft.js";
import { formsDrafts, type StepFormProps } from "./step-form.js";

interface ConfirmFormsFormProps extends StepFormProps {
  scanned: readonly ScannedForm[];
  /**
   * Gets the whole combined list, not just the forms that the user changed. The list can be empty.
   */
  onConfirm: (forms: ConfirmedForm[]) => void;
  /** Called if a form on `page` has the wrong recipient. This ends the run. */
  onWrongRecipient: (page: string) => void;
}

/** Asks the user who receives the e-mails of each contact form. */
export function ConfirmFormsForm(props: ConfirmFormsFormProps) {
  const { textKey, isBusy, scanned, onConfirm, onWrongRecipient } = props;
  const typed = useDraft(formsDrafts, textKey, NOTHING_TYPED);
  const { value: draft, change } = typed;
  // The page of the form that was reported, or null while no question is open.
  const [rejected, reject] = useState<string | null>(null);
  const forms = listedForms(scanned, draft);
  // Rows rely on the order: scanned forms first, then added ones. With 2 scanned and 1 added, they
  // are positions 0 to 2. Anything that `listedForms` returns beyond these gets no row, but it is
  // still checked and confirmed with the rest.
  const listed = forms.slice(0, scanned.length + draft.added.length);
  // Also true for an empty list, so a site without forms can be confirmed.
  const isComplete = forms.every(({ confirmedRecipient }) => isEmailAddress(confirmedRecipient));
  // A partly typed new form is checked first. Even if each listed form has a valid address, it
  // blocks confirming until it is filled in or cancelled.
  const obstacle = isPartlyTyped(draft)
    ? "The new form needs a page, a label and a recipient's email address. Fill it in, or cancel it."
    : isComplete
      ? null
      : "Each form needs a recipient's email address.";
  // Close the question when the button that opened it is disabled.
  if (rejected !== null && isBusy) reject(null);
  return (
    <div className="flex flex-col items-start gap-3">
      {listed.length === 0 && (
        <p className="text-muted">The scan found no forms. Add any form the site has.</p>
      )}
      {listed.length > 0 && (
        <ul aria-label="Forms" className="w-full divide-y divide-hairline border-y border-hairline">
          {listed.map((form, position) => {
            // Serves both as the row's React key and as the key of its typed address in
            // `draft.recipients`. It has to be unique in the list and stay the same between
            // renders, or an address would end up with another row.
            const name = formName(form, position);
            // The index in `draft.added`: with 2 scanned forms, position 3 is added form 1. It is
            // negative for scanned forms. Removing by index takes out just one of two equal forms.
            const added = position - scanned.length;
            // The choice between fixed text and an input looks at `form.recipient`, not at the
            // confirmed address. Otherwise the input would turn into text, and lose the focus, as
            // soon as the typed address became valid.
            return (
              <li key={name} className="flex flex-wrap items-center gap-x-3 gap-y-1.5 py-2">
                <FormWords form={form} />
                <span className="min-w-0 flex-1 basis-52 wrap-anywhere">
                  {form.source === "added" || isEmailAddress(form.recipient ?? "") ? (
                    form.confirmedRecipient
                  ) : (
                    <Input
                      aria-label={`Recipient for ${form.label} on ${form.page}`}
                      placeholder="Recipient email"
                      inputMode="email"
                      autoCapitalize="none"
                      spellCheck={false}
                      value={draft.recipients[name] ?? form.recipient ?? ""}
                      onChange={({ target }) =>
                        change({ recipients: { ...draft.recipients, [name]: target.value } })
                      }
                    />
                  )}
                </span>
                {form.source === "scan" ? (
                  <Button
                    type="button"
                    size="sm"
                    aria-label={`Wrong recipient for ${form.label} on ${form.page}`}
                    disabled={isBusy}
                    onClick={() => reject(form.page)}
                  >
                    Wrong recipient
                  </Button>
                ) : (
                  <Button
                    type="button"
                    size="sm"
                    variant="ghost"
                    aria-label={`Remove ${form.label} on ${form.page}`}
                    onClick={() => change({ added: draft.added.filter((_, index) => index !== added) })}
                  >
                    Remove
                  </Button>
                )}
              </li>
            );
          })}
        </ul>
      )}
      {draft.entry ? (
        <NewForm
          entry={draft.entry}
          onType={(typed) => change({ entry: { ...(draft.entry ?? NEW_FORM), ...typed } })}
          onAdd={(form) => change({ added: [...draft.added, form], entry: null })}
          onCancel={() => change({ entry: null })}
        />
      ) : (
        <Button type="button" size="sm" onClick={() => change({ entry: NEW_FORM })}>
          Add a form
        </Button>
      )}
      <div className="flex flex-wrap items-center gap-2">
        <UnsavedMark draft={typed} />
        <Button
          type="button"
          // If there are no forms, the run continues by itself or with the dialog's own button, so this one isn't
          // highlighted.
          variant={listed.length > 0 ? "primary" : "secondary"}
          disabled={isBusy}
          obstacle={obstacle}
          onClick={() => onConfirm(forms)}
        >
          Confirm recipients
        </Button>
      </div>
      {rejected !== null && !isBusy && (
        <ConfirmDialog
          title={`Wrong recipient on ${rejected}?`}
          message="This ends the run. Fix the form in the design repo, then start a new run."
          confirmLabel="End the run"
          cancelLabel="Back"
          onCancel={() => reject(null)}
          onConfirm={() => {
            // Closes the question first. `rejected` still holds the page on the next line, because
            // the new state only shows in the next render.
            reject(null);
            onWrongRecipient(rejected);
          }}
        />
      )}
    </div>
  );
}

function FormWords({ form: { page, label, key, source } }: { form: ConfirmedForm }) {
  // Being added by hand counts before the key. For other forms, having a `key` decides which
  // service is named.
  const service = source === "added" ? "Added by hand" : key ? "Sent by Kelvaro" : "Unknown service";
  return (
    <span className="min-w-0 flex-1 basis-44">
      <span className="block wrap-anywhere">{label}</span>
      <span className="block text-label text-muted wrap-anywhere">
        {page} · {service}
      </span>
    </span>
  );
}

interface NewFormProps {
  entry: AddedForm;
  /**
   * Gets only the field that changed. The parent merges it into the entry, so the other two fields
   * are kept.
   */
  onType: (change: Partial<AddedForm>) => void;
  onAdd: (form: AddedForm) => void;
  onCancel: () => void;
}

/**
 * The names are also the keys of `AddedForm`. `as const` keeps them as literal types, so
 * `entry[name]` type-checks.
 */
const fields = [
  { name: "page", label: "New form page", placeholder: "Page" },
  { name: "label", label: "New form label", placeholder: "Label" },
  { name: "recipient", label: "New form recipient", placeholder: "Recipient email" },
] as const;

/**
 * Has no state of its own: the entry is part of the parent's draft, and typing comes back as a new
 * `entry`.
 */
function NewForm({ entry, onType, onAdd, onCancel }: NewFormProps) {
  return (
    <form
      aria-label="New form"
      className="flex w-full flex-wrap items-center gap-2"
      onSubmit={(event) => {
        // Without this, the browser would submit the form itself and load the page anew.
        event.preventDefault();
        // Only a complete entry is passed on. The parent then adds it to the list and clears the
        // entry in one change, which replaces these fields with the button "Add a form".
        if (isCompleteForm(entry)) onAdd(entry);
      }}
    >
      {fields.map(({ name, label, placeholder }) => (
        <span key={name} className="min-w-0 flex-1 basis-40">
          <Input
            aria-label={label}
            placeholder={placeholder}
            autoFocus={name === "page"}
            autoCapitalize={name === "label" ? undefined : "none"}
            spellCheck={name === "label"}
            value={entry[name]}
            onChange={({ target }) => onType({ [name]: target.value })}
          />
        </span>
      ))}
      <span className="flex gap-1.5">
        <Button type="submit" size="sm" disabled={!isCompleteForm(entry)}>
          Add form
        </Button>
        <Button type="button" size="sm" variant="ghost" onClick={onCancel}>
          Cancel
        </Button>
      </span>
    </form>
  );
}
