/*
 * Collects a list of page URLs, typed by hand or read from an exported file, and starts a job that
 * classifies them. Both sources end up in one draft text, and the request is made from that text,
 * not from the file. What was read from the last file is kept beside the draft under the same form
 * name, for the report line and for Undo. Editing or discarding the text drops that record, so the
 * report goes away once it no longer describes the field.
 */
import { parseUrlList, type UrlList } from "../../../common/lists/urls.js";
import { Button } from "../../kit/button.js";
import { counted } from "../../kit/counted.js";
import { DialogFooter } from "../../kit/dialog-footer.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { DraftKind } from "../../kit/forms/drafts.js";
import { UnsavedMark } from "../../kit/forms/unsaved-mark.js";
import { type Draft, useDraft } from "../../kit/forms/use-draft.js";
import { Textarea } from "../../kit/input.js";
import { Modal } from "../../kit/modal.js";
import { server } from "../../kit/rpc.js";
import { showToast } from "../../kit/toast-store.js";
import { KeptState, useKeptState } from "../../shell/kept-state.js";
import type { AskedFormProps } from "../chip-screens.js";
import { ChipPreviewLayout } from "../chips/chip-preview-layout.js";
import { textsOf } from "../content/output-fields.js";
import { readTextFiles } from "../read-text-files.js";
import { urlLines } from "../redirects/dead-urls.js";
import { useFormStart } from "../start-work.js";

/** The content of the last file, and the text that it replaced, which the user can restore. */
interface ReadList {
  name: string;
  list: UrlList;
  /**
   * The field's whole text just before the file replaced it. If it is blank, there is nothing to
   * restore and no Undo button appears.
   */
  before: string;
}

const START = "page classification";
/**
 * Applies to the URLs found in the text, whether typed or from a file: 300 can be started, 301
 * can't. The warning under the field spells the number out, so change both together.
 */
const MOST_PAGES = 300;
const EMPTY = { urls: "" };
const drafts = new DraftKind<typeof EMPTY>("page-classification", { startsSomething: true });
/** The last file of each form, by the same name as the form's draft. */
const lastFiles = new KeptState<Record<string, ReadList | undefined>>({});

/**
 * Builds one sentence and leaves out the parts that have nothing to say. With `column` null, 3
 * duplicates and 0 skipped rows, it has the bare file name and the part about repeats, but no part
 * about rows without a URL.
 */
export function fileReport(name: string, { urls, column, duplicates, skipped }: UrlList): string {
  const from = column === null ? name : `${name} (column "${column}")`;
  const repeats = duplicates > 0 ? `, ${counted(duplicates, "repeat")} dropped` : "";
  const blanks = skipped > 0 ? `, ${counted(skipped, "row")} had no URL` : "";
  return `${counted(urls.length, "URL")} from ${from}${repeats}${blanks}.`;
}

/**
 * Reads one file, the first in the result of `readTextFiles`, and ends silently if there is none.
 * A file without URLs only causes a message: the draft and the report of an earlier file stay as
 * they were.
 */
async function readExport(chosen: File[], form: string, draft: Draft<typeof EMPTY>): Promise<void> {
  const [file] = await readTextFiles(chosen);
  if (!file) return;
  const list = parseUrlList(file.text);
  if (list.urls.length === 0) {
    showToast("No URLs in that file — is it a Queries export rather than Pages?", "error");
    return;
  }
  // `before` has to be taken ahead of the change to the draft, or Undo could bring back the file's
  // own URLs instead of the user's text.
  lastFiles.change({ [form]: { name: file.name, list, before: draft.value.urls } });
  // Changes the draft directly and not through the form's `type`, which would erase the record
  // that was just stored.
  draft.change({ urls: list.urls.join("\n") });
}

/** Finds out which pages need new text, and which only need indexing. */
export function ClassifyPagesForm({ onBack, onClose, asked }: AskedFormProps) {
  // Names both the draft and the file record. Forms that weren't opened for an existing item all
  // use the same name, so they share one draft and one record.
  const form = asked?.itemId ?? "";
  const draft = useDraft(drafts, form, asked ? { urls: textsOf(asked.request.urls).join("\n") } : EMPTY);
  const text = draft.value.urls;
  const file = useKeptState(lastFiles, (files) => files[form]);
  const forgetFile = () => lastFiles.change({ [form]: undefined });
  // Serves both typing in the field and Undo, which passes the old text. Forgetting the file also
  // removes the Undo button, so an Undo can't be repeated.
  const type = (typed: string) => {
    draft.change({ urls: typed });
    forgetFile();
  };
  const { element, isStarting, start } = useFormStart(START, onClose);
  // Worked out from the text at each render. The button's label, the limit and the request all use
  // this list, so the number on the button is the number of URLs sent.
  const urls = urlLines(text);
  // Takes the place of the draft's own `discard` in the unsaved mark. Discarding the draft alone
  // would leave a report about a file whose URLs are no longer in the field.
  const reset = () => {
    draft.discard();
    forgetFile();
  };
  const begin = () =>
    start({
      form: draft,
      onEmptied: forgetFile,
      begin: () => server.seo.classifyPages.mutate({ urls }),
      startedText: "Reading those pages. It is under Recent work.",
      failureText: "Couldn't classify those pages",
    });
  const footer = (
    <DialogFooter onBack={onBack}>
      <UnsavedMark draft={{ ...draft, discard: reset }} />
      <Button
        type="button"
        variant="primary"
        disabled={urls.length === 0 || urls.length > MOST_PAGES || isStarting}
        onClick={() => void begin()}
      >
        {isStarting ? "Starting…" : urls.length > 0 ? `Classify ${urls.length}` : "Classify"}
      </Button>
    </DialogFooter>
  );
  return (
    <Modal open title="Rewrite or reindex" size="xl" onClose={onClose} footer={footer}>
      <ChipPreviewLayout chipId="classify-pages">
        <div ref={element} className="flex flex-col gap-4">
          <Field
            label="Search Console export"
            hint={
              'Page indexing → "Crawled – currently not indexed" → Export is the list worth classifying: those are pages Google read and declined. A Performance pages export works too. Search Console caps an export at 1,000 rows.'
            }
          >
            <div>
              <FileChoice
                label="Choose a .csv"
                accept=".csv,.txt"
                onFiles={(chosen) => void readExport(chosen, form, draft)}
              />
            </div>
          </Field>
          {file && (
            <p role="status" className="wrap-anywhere">
              {fileReport(file.name, file.list)}{" "}
              {file.before.trim() && (
                <Button type="button" size="sm" variant="ghost" onClick={() => type(file.before)}>
                  Undo
                </Button>
              )}
            </p>
          )}
          <Field
            label="Page URLs, one per line"
            hint="Any page type. Product pages are judged on their description tab and their title against the product name; every other page on its main content, with the title check skipped — on an editorial page an h1 is a headline, not a name."
          >
            <Textarea
              rows={8}
              className="font-mono"
              spellCheck={false}
              placeholder={"https://shop.example/p/blue-lamp\nhttps://shop.example/guides/lamps"}
              value={text}
              onChange={({ target }) => type(target.value)}
            />
          </Field>
          {urls.length > MOST_PAGES && (
            <p className="text-warn">
              {urls.length} is over the 300-page limit. Each page is fetched one at a time, so split this into
              batches.
            </p>
          )}
        </div>
      </ChipPreviewLayout>
    </Modal>
  );
}
