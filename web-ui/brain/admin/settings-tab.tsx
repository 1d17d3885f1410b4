/*
 * Lets the admin edit the figures behind the usage estimates and enter billed spend by hand. These
 * are two independent forms, each with its own busy state. Figures starts from the loaded
 * settings, keeps the typed text as a draft and sends only the fields whose value differs.
 * SpendEntry needs no loaded data, so it stands outside ReadState and works even if the settings
 * can't be read. After a write, each form invalidates the cached reads that depend on it and
 * reports the outcome in a toast.
 */
import { useState } from "react";
import type { UsageSettings } from "../../../common/records/usage.js";
import { Button } from "../../kit/button.js";
import { errorSentence } from "../../kit/error-sentence.js";
import { Field } from "../../kit/field.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { useDraft } from "../../kit/forms/use-draft.js";
import { Input } from "../../kit/input.js";
import { cloudRead, longCall, rpc, server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { pageCache } from "../../shell/page-cache.js";
import { ReadState } from "../../shell/read-state.js";
import { TabHead } from "./tab-head.js";

/**
 * Drives the inputs, the completeness check and the list of changes. `as const` keeps the keys as
 * literals for the Key type below. Properties beyond the named ones, such as the placeholder, are
 * passed on to the input.
 */
const fields = [
  {
    key: "hoursPerTask",
    label: "Hours per task",
    step: 0.1,
    hint: "Estimated labor hours a task would take without AI assistance.",
  },
  {
    key: "hourlyRateUsd",
    label: "Hourly rate (USD)",
    step: 1,
    hint: "Blended labor rate used to value the hours saved.",
  },
  {
    key: "planCostPerSeatUsd",
    label: "Plan cost per seat (USD/month)",
    step: 1,
    hint: "Each person's seat is priced from the plan their app reports: Pro $20, Max $100, Ultra $200. This figure prices Team and Enterprise seats, anyone whose plan is not reported yet, and the seats nobody used. Drives Plan savings: API-equivalent cost minus the prorated seat cost.",
  },
  {
    key: "planSeats",
    label: "Seats you pay for",
    step: 1,
    placeholder: "Blank: use active users",
    hint: "How many subscriptions you are billed for. Leave blank to count only the people who were active in the window, which understates the plan cost and flatters the savings.",
  },
] as const;
/**
 * The union of the four keys above, so a new field must also get its starting text in Figures
 * before the code compiles.
 */
type Key = (typeof fields)[number]["key"];

/**
 * Drafts hold text, not numbers, so that half-typed input such as "1." survives until it is saved.
 */
const drafts = new DraftKind<Record<Key, string>>("usage-figures");

export function SettingsTab() {
  const query = rpc.usage.settings.useQuery(undefined, cloudRead);
  return (
    <>
      <TabHead
        title="Settings"
        hint="These figures drive the Labor value, Net ROI, and Plan savings estimates shown in the Overview and Per-user tabs. They are a planning input, not a measured cost."
      />
      <ReadState query={query} waiting="Loading settings...">
        {(settings) => <Figures settings={settings} />}
      </ReadState>
      <SpendEntry />
    </>
  );
}

/**
 * Works with three forms of each figure: the stored setting, the typed text in the draft, and the
 * number derived from that text. Completeness and changes are worked out again on each render, so
 * the Save button follows the typing directly.
 */
function Figures({ settings }: { settings: UsageSettings }) {
  const [isSaving, setSaving] = useState(false);
  // A missing setting becomes an empty input, but a stored 0 stays "0", because `??` only replaces
  // null and undefined.
  const storedText = (key: Key) => String(settings[key] ?? "");
  const draft = useDraft(drafts, "", {
    hoursPerTask: storedText("hoursPerTask"),
    hourlyRateUsd: storedText("hourlyRateUsd"),
    planCostPerSeatUsd: storedText("planCostPerSeatUsd"),
    planSeats: storedText("planSeats"),
  });
  const textOf = (key: Key) => draft.value[key];
  // Only the seats may be blank. Elsewhere blank text must be caught before the conversion,
  // because Number("") is 0 and would pass. Text that isn't a number gives NaN, which fails `>= 0`
  // just as a negative number does; 0 itself is accepted.
  const isComplete = fields.every(({ key }) => {
    const text = textOf(key).trim();
    return text === "" ? key === "planSeats" : Number(text) >= 0;
  });
  // Collects key and value pairs for the fields that differ from the stored settings; an unchanged
  // field adds an empty list and so disappears.
  const changes = fields.flatMap(({ key }) => {
    const text = textOf(key).trim();
    const value = text === "" ? null : Number(text);
    // Compares numbers, not texts: with 2 stored, "2.0" is no change, and "2.5" gives
    // ["hoursPerTask", 2.5]. Blank seats give null, which is sent to clear the setting.
    return value === settings[key] ? [] : [[key, value] as const];
  });
  const save = async () => {
    setSaving(true);
    try {
      await draft.save(async () => {
        // Sends just the changed keys, so an untouched field can't overwrite a value that somebody
        // else has saved meanwhile. The invalidation must follow the write, or a reload could
        // still read the old figures. It covers all usage reads, because the overview is computed
        // from these settings too.
        await server.usage.updateSettings.mutate(Object.fromEntries(changes), longCall);
        await pageCache.usage.invalidate();
      });
      showToast("Settings updated.", "success");
    } catch (error) {
      showToast(errorSentence(error, "Failed to update settings."), "error");
    }
    // Runs after success and failure alike, since the catch above ends the error. Without it the
    // inputs would stay disabled.
    setSaving(false);
  };
  return (
    <form
      className="flex max-w-140 flex-col gap-4"
      // Don't let the browser check the values. It would reject numbers that aren't a multiple of `step`, which is only
      // meant for the arrow buttons.
      noValidate
      onSubmit={(event) => {
        // Stops the browser from sending the form itself and loading a new page.
        event.preventDefault();
        // Don't save input that isn't a number. The browser returns an empty text for it, which we would save as a
        // cleared field.
        const wrong = [...event.currentTarget.querySelectorAll("input")].find(
          ({ validity }) => validity.badInput,
        );
        // An explicit call still shows the browser's message, although `noValidate` turns off the
        // check on submit.
        if (wrong) wrong.reportValidity();
        else void save();
      }}
    >
      {fields.map(({ key, label, step, hint, ...more }) => (
        <Field key={key} label={label} hint={hint}>
          <Input
            type="number"
            min={0}
            step={step}
            className="max-w-48"
            value={textOf(key)}
            disabled={isSaving}
            onChange={(event) => draft.change({ [key]: event.target.value })}
            {...more}
          />
        </Field>
      ))}
      <div className="flex flex-wrap items-center gap-2">
        <Button type="submit" variant="primary" disabled={isSaving || !isComplete || changes.length === 0}>
          {isSaving ? "Saving..." : "Save"}
        </Button>
        {!isSaving && <UnsavedMark draft={draft} />}
      </div>
    </form>
  );
}

/**
 * Records one month's amount for a fixed provider. Text and month are plain state here, not a
 * draft, so leaving the tab discards them.
 */
function SpendEntry() {
  // Cuts the ISO date down to its month: "2026-08-14T09:00:00.000Z" gives "2026-08". ISO dates are
  // in UTC, so around the turn of a month this can differ from the local month. The function form
  // computes it only on the first render.
  const [period, setPeriod] = useState(() => new Date().toISOString().slice(0, 7));
  const [amount, setAmount] = useState("");
  const [isBusy, setBusy] = useState(false);
  const record = async () => {
    setBusy(true);
    try {
      // Blank text would become 0 here, so the button stays disabled until an amount is entered.
      const amountUsd = Number(amount);
      await server.insights.recordSpend.mutate({ provider: "anthropic", period, amountUsd }, longCall);
      // The input stays editable during the call. It is cleared only if it still holds the amount
      // that was sent: after sending "120", a newly typed "80" remains. The month is kept for
      // another entry.
      setAmount((now) => (now === amount ? "" : now));
      // Makes the overview's billed tiles read the spend again.
      await pageCache.insights.spend.invalidate();
      showToast("Spend recorded.", "success");
    } catch (error) {
      // The amount is not cleared on this path, so the admin can try again without typing it a
      // second time.
      showToast(errorSentence(error, "Failed to record spend."), "error");
    }
    setBusy(false);
  };
  return (
    <form
      className="flex max-w-140 flex-col gap-4 border-t border-hairline pt-5"
      onSubmit={(event) => {
        event.preventDefault();
        void record();
      }}
    >
      <TabHead
        title="Anthropic spend"
        hint="Real billed spend, from Console then Billing. Entered by hand because reading it automatically needs an Admin API key, which requires a team organization. Shown on the Overview tab beside Cloudflare."
      />
      <Field label="Billing month" hint="The month this amount covers, as YYYY-MM.">
        <Input
          className="max-w-48"
          placeholder="2026-08"
          value={period}
          onChange={(event) => setPeriod(event.target.value)}
        />
      </Field>
      <Field label="Amount (USD)" hint="What Anthropic actually billed for that month.">
        <Input
          type="number"
          min={0}
          step={0.01}
          className="max-w-48"
          value={amount}
          onChange={(event) => setAmount(event.target.value)}
        />
      </Field>
      <Button type="submit" className="self-start" disabled={isBusy || !amount.trim()}>
        {isBusy ? "Recording..." : "Record spend"}
      </Button>
    </form>
  );
}
