/*
 * Shows the dialog that collects an account, a span of days and an optional question, and asks the
 * server to start a review with them. The typed values live in a draft: each control reports its
 * change there, and the next render reads the values back. A draft without a range is shown and
 * sent with days worked out from the current date, so no dates are stored until the user picks
 * some. The start button stays disabled until the account id and both dates are usable, and begin
 * relies on that instead of checking again.
 */
import { isTypedCustomerId } from "../../../common/ads/customer-id.js";
import { type AdsRange, dayText, lastDays, lastFullMonth } from "../../../common/ads/ranges.js";
import { textOf } from "../../../common/json.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import type { AskedFormProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import type { Asked } from "../jobs/asked.js";
import { useFormStart } from "../start-work.js";
import { AdsAccountPicker } from "./ads-account-picker.js";
import { type AdsAccountChoice, accountOf, NO_ACCOUNT } from "./ads-accounts.js";

interface Typed {
  account: AdsAccountChoice;
  /** Null means the 14 days before today, even if the user filled in the form on an earlier day. */
  range: AdsRange | null;
  /**
   * Kept as typed. It is trimmed when the review starts, and a question made of spaces alone is
   * left out of the request.
   */
  focus: string;
}

const START = "ads review";
const EMPTY: Typed = { account: NO_ACCOUNT, range: null, focus: "" };
const drafts = new DraftKind<Typed>("ads-review", { startsSomething: true });

function fieldsOf({ request }: Asked): Typed {
  // An asked request with a blank first day gives null and so gets the default days. One with a
  // first day but a blank last day keeps its half range, and the button then waits for the other
  // date.
  const range = { start: textOf(request.start), end: textOf(request.end) };
  return { account: accountOf(request), range: range.start ? range : null, focus: textOf(request.focus) };
}

/**
 * A function and not a constant, so that a page left open past midnight works with the new day.
 */
const today = () => dayText(new Date());
export const lastDaysRange = (days: number) => lastDays(days, today());
export const lastFullMonthRange = () => lastFullMonth(today());

/**
 * Called on each render of RangeField, so the buttons move on with the calendar just as the
 * default range does.
 */
const presets = () => [
  { label: "Last 7 days", range: lastDaysRange(7) },
  { label: "Last 14 days", range: lastDaysRange(14) },
  { label: "Last 30 days", range: lastDaysRange(30) },
  { label: "Last full month", range: lastFullMonthRange() },
];

/** Requests a review of what an account has spent and what effect its changes had. */
export function AdsPerformanceForm({ onBack, onClose, asked }: AskedFormProps) {
  // The asked item's id keys the draft, which keeps its values apart from those typed into a form
  // opened without one.
  const draft = useDraft(drafts, asked?.itemId ?? "", asked ? fieldsOf(asked) : EMPTY);
  // The stored range stays in state, which leaves the name range for the days that are really
  // shown and sent.
  const { account, focus, ...state } = draft.value;
  const range = state.range ?? lastDaysRange(14);
  const { element, isStarting, start } = useFormStart(START, onClose);
  // A date input gives blank text once it is cleared. That disables the button but raises no
  // alert, because the alert is about two dates in the wrong order.
  const hasDays = range.start !== "" && range.end !== "";
  // Compares text. Date inputs give year, month and day in that order, padded with zeros, so
  // alphabetical order is calendar order. Equal dates pass, which allows a range of one day.
  const isBackwards = hasDays && range.start > range.end;
  const begin = () => {
    const { id, name: accountName, authUser } = account;
    const question = focus.trim();
    // Spreading range puts start and end beside the account fields, not under a key of their own.
    const input = { accountId: id.trim(), accountName, authUser, ...range };
    return start({
      form: draft,
      // Spreading a blank question adds no key, so focus is then absent from the call.
      begin: () => server.ads.startReview.mutate({ ...input, ...(question && { focus: question }) }),
      startedText: "Reviewing the account. It is under Recent work.",
      failureText: "Couldn't start the review",
    });
  };
  const footer = (
    <DialogFooter onBack={onBack}>
      <UnsavedMark draft={draft} />
      <Button
        type="button"
        variant="primary"
        disabled={!isTypedCustomerId(account.id) || !hasDays || isBackwards || isStarting}
        onClick={() => void begin()}
      >
        {isStarting ? "Starting…" : "Review the account"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title="Google Ads · Performance" size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout chipId="ads-performance">
        <div ref={element} className="flex flex-col gap-4">
          <p className="max-w-[80ch] text-muted">
            Reads the account in your browser: per-campaign spend and ROAS across the range and the period
            before it, plus the change history. Google Ads must be open and signed in — the review refuses
            rather than guessing if it cannot reach the account.
          </p>
          <AdsAccountPicker
            value={account}
            onChange={(choice) => draft.change({ account: choice })}
            hint="Checked against the account the review actually lands on, because Ads opens on whichever account was used last."
          />
          <RangeField range={range} onChange={(days) => draft.change({ range: days })} />
          {isBackwards && (
            <p role="alert" className="text-blocked">
              The end date is before the start date.
            </p>
          )}
          <p className="max-w-[80ch] text-label text-muted">
            The period immediately before this one is read too, so a change can be told apart from the season.
            A range ending in the last couple of days is reported with a caveat: conversions land days after
            the click, so its tail is always undercounted.
          </p>
          <Field label="Anything specific? (optional)">
            <Textarea
              rows={2}
              placeholder="We changed the bid strategy on Search - Generic last Tuesday. Did it help?"
              value={focus}
              onChange={({ target }) => draft.change({ focus: target.value })}
            />
          </Field>
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}

/**
 * Reports a whole range on every change. Editing one date copies the other from the range on show,
 * so a default range turns into two stored dates and stops following the calendar. A preset does
 * the same: its dates are stored, not its label.
 */
function RangeField({ range, onChange }: { range: AdsRange; onChange: (range: AdsRange) => void }) {
  // Compares dates, because a range does not record which button set it. Typing the last 7 days by
  // hand marks that preset as pressed, and two presets that come to the same days are both marked.
  const isShown = ({ start, end }: AdsRange) => start === range.start && end === range.end;
  return (
    <fieldset className="flex min-w-0 flex-col gap-2">
      <legend className="mb-1.5 text-label font-medium text-muted">Dates to investigate</legend>
      <div className="flex flex-wrap gap-2">
        {presets().map((preset) => (
          <Button
            key={preset.label}
            type="button"
            size="sm"
            aria-pressed={isShown(preset.range)}
            onClick={() => onChange(preset.range)}
          >
            {preset.label}
          </Button>
        ))}
      </div>
      <div className="flex flex-wrap items-center gap-2">
        <Input
          type="date"
          aria-label="First day"
          className="w-40!"
          value={range.start}
          onChange={({ target }) => onChange({ ...range, start: target.value })}
        />
        to
        <Input
          type="date"
          aria-label="Last day"
          className="w-40!"
          value={range.end}
          onChange={({ target }) => onChange({ ...range, end: target.value })}
        />
      </div>
    </fieldset>
  );
}
