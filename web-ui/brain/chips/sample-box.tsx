/*
 * Lets the author describe an example request for a chip and attach a review sample to it. A chip
 * with a package gets a JSON input and a button that makes the sample, and a chip without one gets
 * a file upload. Typing and both actions go to `editing`, and what comes back is read from
 * `state`: the work in progress, the sample, and texts that were set aside. The error and the
 * preview belong to one particular text, so each has its own condition for being shown.
 */
import { Button } from "../../kit/button.js";
import { Failure } from "../../kit/failure.js";
import { Field } from "../../kit/field.js";
import { FileChoice } from "../../kit/file-choice.js";
import { FilePreview } from "../../kit/file-preview.js";
import { Input, Textarea } from "../../kit/input.js";
import { Spinner } from "../../kit/loading.js";
import type { ChipEditing } from "./chip-editing.js";
import { type ChipText, hasPackage, isSameText } from "./chip-text.js";
import { type EditorState, isSampleReady } from "./editor-state.js";
import { SetAsideText } from "./set-aside-text.js";

/**
 * Passed to the file chooser as its `accept` filter. It narrows what the chooser offers and checks
 * nothing about the file that arrives.
 */
const SAMPLE_FILES = ".md,.html,.png,.jpg,.jpeg,.pdf";

interface SampleBoxProps {
  editing: ChipEditing;
  state: EditorState;
  text: ChipText;
  /**
   * Disables the make and upload buttons, but not the fields, so the author can go on typing.
   */
  isBlocked: boolean;
}

/** An example request for the chip, and its result. */
export function SampleBox({ editing, state, text, isBlocked }: SampleBoxProps) {
  // `sample` may be null, hence the optional access below. In `setAside`, only entries whose path
  // is null are shown here, because those came from the sample request and not from a file.
  const { sample, work, setAside } = state;
  const isPackage = hasPackage(text);
  // Either source is enough: `work` covers this editor's own action, and the sample's state covers
  // one that is reported as still being made, even when `work` says nothing about it.
  const isMaking = work === "making" || sample?.state === "making";
  // `sample.of` is the text that the sample was made from. Once the author edits the chip so that
  // the two differ, an earlier error is hidden, because it says nothing about the new text.
  const isOfThisText = sample !== null && isSameText(text, sample.of);
  // A summary of only spaces counts as empty, because "   " trims to "" and leaves the buttons
  // disabled.
  const isDisabled = isBlocked || isMaking || !text.summary.trim();
  return (
    <section
      aria-labelledby="chip-sample"
      className="flex flex-col gap-4 rounded-card border border-hairline p-4"
    >
      <h3 id="chip-sample" className="font-semibold">
        Sample request
      </h3>
      <Field label="What the sample asks for">
        <Input
          placeholder="A proposal for a bakery that wants online orders"
          value={text.summary}
          onChange={({ target }) => editing.type({ summary: target.value })}
        />
      </Field>
      {isPackage && (
        <Field label="Sample input (JSON)">
          <Textarea
            rows={6}
            spellCheck={false}
            className="font-mono text-label"
            value={text.input}
            onChange={({ target }) => editing.type({ input: target.value })}
          />
        </Field>
      )}
      {setAside.map(
        (aside, at) =>
          aside.path === null && (
            // biome-ignore lint/suspicious/noArrayIndexKey: items are only added at the end, and only removed together.
            <SetAsideText key={at} title="What you typed as the sample request" text={aside.text} />
          ),
      )}
      <div className="flex flex-wrap items-center gap-3">
        {isPackage ? (
          <Button type="button" size="sm" disabled={isDisabled} onClick={() => void editing.makeSample()}>
            {isMaking && <Spinner />}
            {isMaking ? "Making..." : "Make review sample"}
          </Button>
        ) : (
          <FileChoice
            label="Upload review sample"
            accept={SAMPLE_FILES}
            disabled={isDisabled}
            isBusy={work === "uploading"}
            onFiles={([file]) => file && void editing.uploadSample(file)}
          />
        )}
        <p className="min-w-0 flex-1 basis-80 text-label text-faint">
          This saves the draft first. Any later save clears the review sample, so make it again after the last
          edit.
        </p>
      </div>
      {sample?.state === "making" && (
        <p role="status" className="text-muted">
          Making the review sample. This can take a few minutes.
        </p>
      )}
      {isOfThisText && <Failure>{sample.error}</Failure>}
      {isSampleReady(state) && sample?.file && <FilePreview file={sample.file} />}
    </section>
  );
}
