/*
 * Shows the dialog that collects an account, a brief and some optional facts, and asks the server
 * to plan campaigns from them. One setup object from useSetup is handed to each part that edits.
 * Text goes from its draft into the inputs and comes back through draft.change or, for keywords,
 * changeKeywords. What is known about an uploaded keyword file has to be dropped separately from
 * the draft, so emptying the form takes two steps, both after a start and on a discard.
 */
import { isTypedCustomerId } from "../../../common/ads/customer-id.js";
import { Button } from "../../kit/button.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { Input, Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import type { AskedFormProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { useFormStart } from "../start-work.js";
import { AdsAccountPicker } from "./ads-account-picker.js";
import {
  changeKeywords,
  forgetKeywordFile,
  readKeywordFile,
  requestOf,
  type Setup,
  type SetupTexts,
  useKeywordFile,
  useSetup,
} from "./setup-state.js";

const START = "ads plan";

/** Requests a plan of new campaigns. Once the user has read it, an agent can build it. */
export function AdsSetupForm({ onBack, onClose, asked }: AskedFormProps) {
  // Made once here and passed down, so that the text fields, the keyword field and the footer all
  // act on the same draft and the same uploaded file.
  const setup = useSetup(asked);
  const { draft } = setup;
  const { account, brief } = draft.value;
  const { element, isStarting, start } = useFormStart(START, onClose);
  // Does not check the input, since the button that calls it is disabled until the account and the
  // brief are filled in.
  const begin = () =>
    start({
      form: draft,
      // Lets the uploaded file go together with the draft's text. The performance form passes no
      // such callback, because everything it collects is in its draft.
      onEmptied: () => forgetKeywordFile(setup),
      // Builds the server's input from the draft when the callback runs. This requestOf comes from
      // setup-state; the build box imports another function of the same name from the jobs folder,
      // and the two are not interchangeable.
      begin: () => server.ads.startSetup.mutate(requestOf(draft.value)),
      startedText: "Planning the build. It is under Recent work.",
      failureText: "Couldn't start the plan",
    });
  // Does on a discard by the user what onEmptied does after a start: the draft and the uploaded
  // file are dropped together.
  const reset = () => {
    draft.discard();
    forgetKeywordFile(setup);
  };
  // UnsavedMark gets a copy of the draft with reset in place of discard. Given the draft itself,
  // it would discard the texts without calling forgetKeywordFile. The button needs a usable
  // account id and a brief that is more than spaces; the optional fields do not hold it back.
  const footer = (
    <DialogFooter onBack={onBack}>
      <UnsavedMark draft={{ ...draft, discard: reset }} />
      <Button
        type="button"
        variant="primary"
        disabled={!isTypedCustomerId(account.id) || !brief.trim() || isStarting}
        onClick={() => void begin()}
      >
        {isStarting ? "Starting…" : "Plan the build"}
      </Button>
    </DialogFooter>
  );
  // The optional facts of one line share TextField. The brief and the keywords have their own
  // markup because they need several lines, and the keywords also an upload.
  return (
    <Modal open title="Google Ads · Set up" size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout chipId="ads-setup">
        <div ref={element} className="flex flex-col gap-4">
          <p className="max-w-[80ch] text-muted">
            Reads what the account already has — campaigns, conversion actions, committed budget — and plans
            the new structure against it, so the build does not compete with what is already running.
          </p>
          <AdsAccountPicker
            label="Account to build in"
            hint="Where the campaigns are going. What is already in it shapes the plan."
            value={account}
            onChange={(choice) => draft.change({ account: choice })}
          />
          <Field
            label="What are we building, and for whom?"
            hint="What it sells, who buys it, and where the margin is. Structure follows margin — a plan that does not know which products are worth winning will bid evenly on all of them."
          >
            <Textarea
              rows={4}
              placeholder="Made-to-order adjustable beds, sold direct. Margin is thin on the base models and good on the accessories. We want search and shopping; no display."
              value={brief}
              onChange={({ target }) => draft.change({ brief: target.value })}
            />
          </Field>
          <TextField
            setup={setup}
            name="dailyBudget"
            label="Daily budget (optional)"
            placeholder="$100/day"
            hint="Decides how many campaigns are worth running. Split too thin and none of them gather enough conversions to learn from."
          />
          <TextField
            setup={setup}
            name="site"
            label="Site (optional)"
            placeholder="https://shop.example"
            hint="Read for products, PRICES and landing pages. The prices pick the benchmark row — which is what makes a plan possible for an account with no history of its own."
          />
          <TextField
            setup={setup}
            name="monthlyBudget"
            label="Monthly budget (optional)"
            placeholder="$3,000/month"
            hint="Decides the structure outright, per the house thresholds: under $1,500 is Shopping + DSA, $4,000+ splits into multiple campaigns. Also sets the ROAS floor."
          />
          <KeywordField setup={setup} />
          <TextField
            setup={setup}
            name="competitors"
            label="Competitors (optional)"
            placeholder="beds.example, sleep.example"
            hint="Seeds keyword discovery. Works on a brand-new account, where Auction Insights does not."
          />
          <TextField
            setup={setup}
            name="averageOrderValue"
            label="Average order value (optional)"
            placeholder="$350"
            hint="Overrides the benchmark when you know the real number. Worth giving: the fallback is an industry band, and a client's own economics beat it."
          />
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}

interface TextFieldProps {
  setup: Setup;
  /**
   * Both the key read from the draft and the key written back. A wrong name still compiles if it
   * is another key of SetupTexts, and then two inputs edit the same text.
   */
  name: keyof SetupTexts;
  label: string;
  placeholder: string;
  hint: string;
}

/**
 * One labelled line of text bound to one key of the draft, with no state of its own. With the name
 * site, typing calls draft.change with the single key site, so the other fields are not part of
 * the change.
 */
function TextField({ setup: { draft }, name, label, placeholder, hint }: TextFieldProps) {
  return (
    <Field label={label} hint={hint}>
      <Input
        placeholder={placeholder}
        value={draft.value[name]}
        onChange={({ target }) => draft.change({ [name]: target.value })}
      />
    </Field>
  );
}

/**
 * Offers two ways to fill the same text: uploading a list or typing. Typing and Undo both go
 * through changeKeywords with the whole setup, not through draft.change as in TextField, so a new
 * control that edits keywords should take that path too.
 */
function KeywordField({ setup }: { setup: Setup }) {
  // Set when there is an upload to report on; the report, the summary and Undo all hang on it.
  const file = useKeywordFile(setup);
  // Undo passes on file.before, which holds the keywords from before the upload. It is offered if
  // those were more than blank space, since otherwise there is no earlier list to bring back. A
  // blank summary is left out, so no empty paragraph follows the report.
  return (
    <Field
      label="Keywords the client wants to go after (optional)"
      hint="Tested, not implemented. Each one gets volume, a bid estimate and the arithmetic — and the ones that do not pay come back with the reason. One real list contained a keyword that had produced 1,307 impressions and zero conversions."
    >
      <div className="flex flex-wrap items-start gap-3">
        <FileChoice
          label="Upload a list"
          accept=".csv,.tsv,.txt"
          onFiles={(chosen) => void readKeywordFile(setup, chosen)}
        />
        {file && (
          <div role="status" className="min-w-0 flex-1 basis-64 wrap-anywhere">
            <p>
              {file.report}{" "}
              {file.before.targetKeywords.trim() && (
                <Button
                  type="button"
                  size="sm"
                  variant="ghost"
                  onClick={() => changeKeywords(setup, file.before)}
                >
                  Undo
                </Button>
              )}
            </p>
            {file.summary && <p className="text-muted">{file.summary}</p>}
          </div>
        )}
      </div>
      <Textarea
        rows={6}
        spellCheck={false}
        placeholder={"standing desk frame\nsit stand converter\ndesk riser kit"}
        value={setup.draft.value.targetKeywords}
        onChange={({ target }) => changeKeywords(setup, { targetKeywords: target.value })}
      />
    </Field>
  );
}
