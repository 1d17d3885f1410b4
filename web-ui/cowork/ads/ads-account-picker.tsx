/*
 * Lets the user choose a Google Ads account, and shows a spinner or a sign-in prompt instead while
 * there is nothing to choose from. The choice belongs to the parent: `value` comes in, and each
 * change goes out through `onChange` as a whole new choice. Its `authUser` decides whose accounts
 * `useAdsAccounts` reads, so switching the Google user also switches the list. The lists don't
 * renew themselves, which is why the refresh buttons matter.
 */
import type { ReactNode } from "react";
import { Button } from "../../kit/button.js";
import { Field } from "../../kit/field.js";
import { LinkButton } from "../../kit/link-button.js";
import { Spinner } from "../../kit/loading.js";
import { longCall, rpc } from "../../kit/rpc.js";
import { SearchableSelect } from "../../kit/searchable-select.js";
import { optionsOf, Select } from "../../kit/select.js";
import { showToast } from "../../kit/toast-store.js";
import { useAction } from "../../kit/use-action.js";
import { dayTimeText } from "../../shell/dates.js";
import {
  type AdsAccount,
  type AdsAccountChoice,
  refreshAdsAccounts,
  useAdsAccounts,
} from "./ads-accounts.js";

interface AdsAccountPickerProps {
  /**
   * Carries `authUser` even while `id` is empty, because the list of accounts must be read before
   * one can be chosen.
   */
  value: AdsAccountChoice;
  onChange: (choice: AdsAccountChoice) => void;
  label?: string;
  hint?: string;
}

/**
 * The account field of the Google Ads forms. Offers the accounts that the browser's signed-in Google users can reach.
 */
export function AdsAccountPicker({ value, onChange, label = "Account", hint }: AdsAccountPickerProps) {
  const { authUser } = value;
  const { identities, accounts, isReading, isSignedOut, readAt, problem } = useAdsAccounts(authUser);
  // The promise can be dropped, because `refreshAdsAccounts` shows a failed read in a toast
  // itself.
  const refresh = () => void refreshAdsAccounts(authUser);
  const signIn = useAction(rpc.ads.signIn, {
    trpc: longCall,
    failureText: "Couldn't open the sign-in page",
    // Runs when the call has ended, which doesn't tell whether the user has signed in. The kept
    // lists don't notice a sign-in either, so the message asks for a refresh.
    onDone: () => {
      showToast("Sign in to Google in the browser window, then choose Refresh here.", "info");
    },
  });
  // Comes before the check for being signed out. During a refresh the old answer is still there,
  // and it would otherwise keep the sign-in prompt on screen instead of the spinner.
  if (isReading) {
    return (
      <LabelledGroup label={label}>
        <p className="flex items-center gap-2 text-muted">
          <Spinner /> Reading the accounts your browser can reach…
        </p>
      </LabelledGroup>
    );
  }
  // True if either the list of users or the list of accounts says so.
  if (isSignedOut) {
    return (
      <LabelledGroup label={label}>
        <div className="flex flex-col gap-3 rounded-card border border-warn/40 p-4">
          <p>No Google account is signed in to the browser these chips use.</p>
          <div className="flex flex-wrap gap-2">
            <Button
              type="button"
              size="sm"
              variant="primary"
              disabled={signIn.isBusy}
              onClick={() => signIn.run()}
            >
              {signIn.isBusy ? "Opening Google…" : "Sign in to Google"}
            </Button>
            <Button type="button" size="sm" variant="ghost" onClick={refresh}>
              I've signed in — refresh
            </Button>
          </div>
          <p className="text-label text-muted">
            Opens Google's own sign-in page in that browser. Sign in there yourself; nothing here handles your
            password.
          </p>
        </div>
      </LabelledGroup>
    );
  }
  // Undefined if nothing is chosen or if the latest list lacks the account. In both cases there is
  // no note below the field, because `value` doesn't tell whether an account is a manager or
  // cancelled.
  const chosen = accounts.find(({ id }) => id === value.id);
  const options = accounts.map((account) => ({ value: account.id, label: accountLabel(account) }));
  // Also offer the chosen account if the latest list lacks it, otherwise the field would look empty.
  if (value.id && !chosen) options.unshift({ value: value.id, label: `${value.name} · ${value.id}` });
  // Choosing the same account again must do nothing. If the latest list lacks it, the lookup finds
  // no name, and `onChange` would replace the known name with an empty one. A cleared field
  // arrives as null and is passed on as an empty `id`.
  const choose = (id: string | null) => {
    const name = accounts.find((account) => account.id === id)?.name ?? "";
    if (id !== value.id) onChange({ id: id ?? "", name, authUser });
  };
  // A problem shows in one of two places. Without any accounts it is the field's error and also
  // the text of the empty list. If there are accounts from an earlier read, they can still be
  // chosen, and the problem takes the place of the time of reading below.
  return (
    <div className="flex min-w-0 flex-col gap-2">
      <Field label={label} hint={hint} error={accounts.length === 0 && problem}>
        <SearchableSelect
          value={value.id || null}
          options={options}
          placeholder="Which account?"
          emptyLabel={(accounts.length === 0 && problem) || "No matching account"}
          onChange={choose}
        />
      </Field>
      {chosen && <AccountNote account={chosen} />}
      <div className="flex flex-wrap items-center gap-x-3 gap-y-1 text-label text-muted">
        {identities.length > 0 && (
          <span className="flex min-w-0 flex-wrap items-center gap-2">
            Signed in as{" "}
            {identities.length === 1 ? (
              <span className="wrap-anywhere text-ink">{identities[0]?.email}</span>
            ) : (
              <span className="w-56 max-w-full">
                <Select
                  aria-label="Google account"
                  value={String(authUser)}
                  // Clears the account, because another Google user may not be able to reach it.
                  onChange={({ target }) => onChange({ id: "", name: "", authUser: Number(target.value) })}
                >
                  {optionsOf(
                    identities.map((identity) => ({
                      value: String(identity.authUser),
                      label: identity.email,
                    })),
                  )}
                </Select>
              </span>
            )}
            <LinkButton disabled={signIn.isBusy} onClick={() => signIn.run()}>
              add another
            </LinkButton>
          </span>
        )}
        <span className="flex min-w-0 items-center gap-2">
          {accounts.length > 0 && (
            <span role="status" className={problem && "text-warn"}>
              {problem ?? (readAt && `Read ${dayTimeText(readAt)}.`)}
            </span>
          )}
          <LinkButton onClick={refresh}>refresh</LinkButton>
        </span>
      </div>
    </div>
  );
}

/**
 * Stands in for `Field` while there is no control to label. The visible label is hidden from
 * screen readers, because the fieldset already carries the same name and it would be read twice.
 */
function LabelledGroup({ label, children }: { label: string; children: ReactNode }) {
  return (
    <fieldset aria-label={label} className="flex min-w-0 flex-col gap-1.5">
      <p aria-hidden="true" className="text-label font-medium text-muted">
        {label}
      </p>
      {children}
    </fieldset>
  );
}

/**
 * Leaves out empty parts together with their separators. A manager account "Shop" with the id "42"
 * gives "Shop · 42 · manager", and without a name it gives "42 · manager".
 */
function accountLabel({ id, name, manager, cancelled }: AdsAccount): string {
  return [name, id, manager && "manager", cancelled && "cancelled"].filter(Boolean).join(" · ");
}

/**
 * Warns about accounts that can be chosen but are of little use for running campaigns. If an
 * account is both cancelled and a manager, only the cancellation is mentioned.
 */
function AccountNote({ account: { name, manager, cancelled } }: { account: AdsAccount }) {
  if (!manager && !cancelled) return null;
  return (
    <p className="text-warn">
      {cancelled
        ? `${name} is cancelled. Its history is readable, but nothing here can be acted on.`
        : `${name} is a manager account — it holds other accounts rather than running campaigns, so there is no spend of its own here.`}
    </p>
  );
}
